import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';

/** Screen readers read this text aloud when it appears, and again each time the user returns to the window. */
export function CardAlert({ children }: { readonly children: ComponentChildren }) {
  const [returnCount, setReturnCount] = useState(0);
  useEffect(() => {
    const repeatAlert = () => setReturnCount((before) => before + 1);
    addEventListener('focus', repeatAlert);
    return () => removeEventListener('focus', repeatAlert);
  }, []);
  return (
    <div key={returnCount} role="alert">
      {children}
    </div>
  );
}
