// The form below the conversation: the question box, the attached files, the agent's permissions and the buttons.
import { Action } from '../common/action.tsx';
import { focusWhenDrawn } from '../common/focus.ts';
import { Menu } from '../common/menu.tsx';
import { attempt } from '../common/notices.ts';
import { distinctName } from '../files/sameNames.ts';
import { questionChips, questionMenu } from '../pageParts.ts';
import type { Conversation } from './conversation.ts';
import { changeDraft, detachFile, draft, isDraftLoaded, sendDraft } from './draft.ts';
import { PermissionControls } from './permissionControls.tsx';
import { questionBox } from './questionField.ts';

export function Composer({ conversation }: { readonly conversation: Conversation }) {
  const { text, files, refusal } = draft.value;
  const submit = (event: Event) => {
    event.preventDefault();
    void attempt(sendDraft);
  };
  const sendOnEnter = (event: KeyboardEvent) => {
    // While the user composes a Chinese word, Enter only confirms the word.
    if (event.key === 'Enter' && !event.shiftKey && !event.isComposing) submit(event);
  };
  const stop = async () => {
    // The button disappears, so move the focus to the question box.
    focusWhenDrawn(questionBox);
    await conversation.stop();
  };
  return (
    <form class="composer" onSubmit={submit}>
      {/* biome-ignore lint/a11y: Each of its buttons goes when it is pressed. */}
      <div class="chips" onClick={() => focusWhenDrawn(questionBox)}>
        {files.map((file) => {
          const name = distinctName(file, files);
          const label = `不附上 ${name}`;
          return (
            <button
              type="button"
              key={file.id}
              title={label}
              aria-label={label}
              onClick={() => detachFile(file.id)}
            >
              {name}
            </button>
          );
        })}
        {questionChips.map((Chips) => (
          <Chips key={Chips} />
        ))}
      </div>
      {refusal && (
        <p class="hint" role="alert">
          {refusal}
        </p>
      )}
      <textarea
        ref={questionBox}
        aria-label="问题"
        placeholder="写下问题，按 Enter 发送，Shift+Enter 换行"
        rows={1}
        value={text}
        readOnly={!isDraftLoaded.value}
        onInput={({ currentTarget }) => changeDraft({ text: currentTarget.value, refusal: undefined })}
        onKeyDown={sendOnEnter}
      />
      <footer>
        <PermissionControls />
        {/* With a key, each conversation has its own menu, so what the user types there stays in its conversation. */}
        <Menu key={conversation} items={questionMenu} subject={conversation} />
        <span class="end">
          {conversation.isAnswering.value && (
            <Action title="Esc" run={stop} isRepeatable>
              停止
            </Action>
          )}
          <button type="submit" class="primary">
            发送
          </button>
        </span>
      </footer>
    </form>
  );
}
