// The open conversation: its turns, and below them the agent's cards and the place for the next question.
import { useEffect, useRef } from 'preact/hooks';
import { desk } from '../activeWorkspace.ts';
import { ignoreClicksOnMovedCards } from '../common/accidentalClicks.ts';
import { attempt } from '../common/notices.ts';
import { type DroppedItem, processDroppedFiles } from '../files/droppedFiles.ts';
import { createDropHandlers } from '../files/dropTarget.ts';
import { agentCards } from '../pageParts.ts';
import { attachWhenReady } from './attaching.ts';
import { Composer } from './composer.tsx';
import { TurnList } from './turnList.tsx';

export function Chat() {
  const { conversation, files } = desk.value;
  const cards = useRef<HTMLDivElement>(null);
  useEffect(() => ignoreClicksOnMovedCards(cards.current!), []);
  const stopOnEscape = ({ key, isComposing }: KeyboardEvent) => {
    // Escape stops the answer only if it isn't needed to cancel a word in the input method, or to close a menu or list.
    if (key !== 'Escape' || isComposing || document.querySelector(':popover-open, select:open')) return;
    if (conversation.isAnswering.value) void attempt(() => conversation.stop());
  };
  return (
    <section
      class="chat"
      aria-label="对话"
      onKeyDown={stopOnEscape}
      {...(files && createDropHandlers(attachDroppedFiles))}
    >
      <TurnList key={conversation} conversation={conversation} />
      <div class="cards" ref={cards}>
        {agentCards.map((Card) => (
          <Card key={Card} conversation={conversation} />
        ))}
      </div>
      <Composer conversation={conversation} />
    </section>
  );
}

/** Attaches the files to the conversation that is open now, even if it hasn't been drawn yet. */
function attachDroppedFiles(dropped: readonly DroppedItem[]): Promise<void> {
  const { conversation, files } = desk.value;
  return attachWhenReady(conversation, (attachFile) =>
    processDroppedFiles(files!.workspaceId, dropped, async (file) => {
      const sessionId = await conversation.ensureSession();
      await attachFile(await files!.attachToSession(sessionId, file), sessionId);
    }),
  );
}
