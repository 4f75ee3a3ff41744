import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';

/** Read aloud as it appears, and anew to whoever comes back to the window: nothing tells him that it still waits. */
export function CardAlert({ children }: { readonly children: ComponentChildren }) {
  const [returns, setReturns] = useState(0);
  useEffect(() => {
    const countReturn = () => setReturns((before) => before + 1);
    addEventListener('focus', countReturn);
    return () => removeEventListener('focus', countReturn);
  }, []);
  return (
    <div key={returns} role="alert">
      {children}
    </div>
  );
}
