// Stands where a file can't be shown: why, and what opens it.
import { openInSystem } from '../files/documentActions.ts';
import type { OpenDocument } from '../files/openDocument.ts';
import { Action } from '../frame/action.tsx';

export function Unshown({ reason, document }: { readonly reason: string; readonly document: OpenDocument }) {
  return (
    <>
      <p class="hint">{reason}</p>
      <Action run={() => openInSystem(document)}>用默认程序打开</Action>
    </>
  );
}
