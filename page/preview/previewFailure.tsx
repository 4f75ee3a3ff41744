// Shown in place of a file that can't be displayed: the reason, and a button that opens the file in its own program.
import { Action } from '../common/action.tsx';
import { openInSystem } from '../files/documentActions.ts';
import type { OpenDocument } from '../files/openDocument.ts';

export function PreviewFailure({
  reason,
  document,
}: {
  readonly reason: string;
  readonly document: OpenDocument;
}) {
  return (
    <>
      <p class="hint">{reason}</p>
      <Action run={() => openInSystem(document)}>用默认程序打开</Action>
    </>
  );
}
