import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';

/** Read aloud as it appears, and anew to whoever comes back to the window: nothing tells him that it still waits. */
export function CardAlert({ children }: { readonly children: ComponentChildren }) {
  const [returnCount, setReturnCount] = useState(0);
  useEffect(() => {
    const countReturn = () => setReturnCount((before) => before + 1);
    addEventListener('focus', countReturn);
    return () => removeEventListener('focus', countReturn);
  }, []);
  return (
    <div key={returnCount} role="alert">
      {children}
    </div>
  );
}
