import { DSH_BRIDGE_LIMITS, DSH_DESENSITIZATION_OUTPUT_FORMATS } from '#shared/protocol/bridgeTables.ts';
import { wordsOf } from '#shared/wordLists.ts';
import { changeDraft, draft } from '../conversation/draft.ts';
import type { PromptChoices } from '../conversation/prompt.ts';

type Masking = NonNullable<PromptChoices['masking']>;

const { maxDesensitizationOutputStemLength: MAX_NAME_LENGTH } = DSH_BRIDGE_LIMITS;

/**
 * Settings for masking the attached files, shown while 文件脱敏 is chosen. The text fields use `defaultValue` instead of
 * `value`: if the page is drawn again while the user is typing, his text stays.
 */
export function MaskingSettings() {
  const masking = draft.value.choices?.masking;
  if (!masking) return null;
  return (
    <fieldset onKeyDown={blurOnEnter}>
      <legend>脱敏设置</legend>
      <label>
        遮盖字符
        <select
          value={masking.maskChar}
          onChange={({ currentTarget }) =>
            changeMasking({ maskChar: currentTarget.value as Masking['maskChar'] })
          }
        >
          <option>*</option>
          <option>□</option>
        </select>
      </label>
      <label>
        另外遮盖的词
        <input
          placeholder="用逗号分开"
          defaultValue={masking.extraTerms?.join('，')}
          onPaste={pasteList}
          onChange={({ currentTarget }) => {
            const extraTerms = wordsOf(currentTarget.value);
            currentTarget.value = extraTerms.join('，');
            changeMasking({ extraTerms });
          }}
        />
      </label>
      <label>
        补充要求
        <input
          defaultValue={masking.supplementary}
          onChange={({ currentTarget }) => changeMasking({ supplementary: currentTarget.value.trim() })}
        />
      </label>
      <label>
        副本名称
        <input
          maxLength={MAX_NAME_LENGTH}
          placeholder="只有一份文件时"
          defaultValue={masking.outputStem}
          onChange={({ currentTarget }) => {
            currentTarget.value = toFileName(currentTarget.value);
            changeMasking({ outputStem: currentTarget.value });
          }}
        />
      </label>
      <label>
        副本格式
        <select
          value={masking.outputFormat ?? ''}
          onChange={({ currentTarget }) =>
            changeMasking({ outputFormat: (currentTarget.value || undefined) as Masking['outputFormat'] })
          }
        >
          <option value="">与原文件相同</option>
          {DSH_DESENSITIZATION_OUTPUT_FORMATS.map((format) => (
            <option key={format}>{format}</option>
          ))}
        </select>
      </label>
    </fieldset>
  );
}

/** Changes the settings that the draft has now. Another field may have changed them since the page was drawn. */
function changeMasking(changes: Partial<Masking>): void {
  const { choices } = draft.value;
  if (!choices?.masking) return;
  const filledSettings = Object.entries({ ...choices.masking, ...changes }).filter(([, value]) =>
    Array.isArray(value) ? value.length > 0 : value,
  );
  changeDraft({ choices: { ...choices, masking: Object.fromEntries(filledSettings) }, refusal: undefined });
}

/** Enter finishes the input in a field. Without this, it would send the question. */
function blurOnEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter' || !(event.target instanceof HTMLInputElement)) return;
  event.preventDefault();
  if (!event.isComposing) event.target.blur();
}

/**
 * Separates pasted list entries or table cells with commas. The browser would turn line breaks and tabs into spaces,
 * which may also be part of a name. The first comma separates the list from the word before it.
 */
function pasteList(event: ClipboardEvent): void {
  const text = event.clipboardData?.getData('text/plain') ?? '';
  if (!/[\n\t]/.test(text)) return;
  event.preventDefault();
  // With this command, the user can undo the insertion with Ctrl+Z.
  document.execCommand('insertText', false, `，${wordsOf(text).join('，')}，`);
}

/** Removes characters that would turn the name into a path. */
function toFileName(text: string): string {
  const name = text.replace(/[/\\]/g, ' ').trim();
  return /^\.+$/.test(name) ? '' : name;
}
