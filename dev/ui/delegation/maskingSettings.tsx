/*
 * Shows the masking settings of the draft and writes changes back into it. No state is kept here:
 * the fields take their values from the draft's choices, and each edit passes through one function
 * that merges it with the settings so far, drops what is empty and stores the result. The extra
 * words are split and limited before that.
 */
import { DSH_DESENSITIZATION_OUTPUT_FORMATS } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { changeDraft, draft } from '../conversation/draft.ts';
import type { PromptChoices } from '../conversation/prompt.ts';

type Masking = NonNullable<PromptChoices['masking']>;

/** How the attached files are masked; there while 文件脱敏 is chosen. */
export function MaskingSettings() {
  const { choices } = draft.value;
  const masking = choices?.masking;
  if (!masking) return null;
  const change = (changes: Partial<Masking>) => {
    // An emptied setting is left out altogether. Choosing the original format gives undefined,
    // which first overrides the earlier format in the merge and then falls to this filter.
    const changed = Object.entries({ ...masking, ...changes }).filter(([, value]) =>
      Array.isArray(value) ? value.length > 0 : value,
    );
    changeDraft({ choices: { ...choices, masking: Object.fromEntries(changed) } });
  };
  return (
    <fieldset>
      <legend>脱敏设置</legend>
      <label>
        遮盖字符
        <select
          value={masking.maskChar}
          onChange={({ currentTarget }) => change({ maskChar: currentTarget.value as Masking['maskChar'] })}
        >
          <option>*</option>
          <option>□</option>
        </select>
      </label>
      <label>
        另外遮盖的词
        <input
          placeholder="用空格分开"
          value={masking.extraTerms?.join(' ')}
          onChange={({ currentTarget }) => change({ extraTerms: wordsOf(currentTarget.value) })}
        />
      </label>
      <label>
        补充要求
        <input
          maxLength={500}
          value={masking.supplementary}
          onChange={({ currentTarget }) => change({ supplementary: currentTarget.value.trim() })}
        />
      </label>
      <label>
        副本名称
        <input
          maxLength={120}
          placeholder="只有一份文件时"
          value={masking.outputStem}
          onChange={({ currentTarget }) =>
            change({ outputStem: currentTarget.value.replace(/[/\\]/g, ' ').trim() })
          }
        />
      </label>
      <label>
        副本格式
        <select
          value={masking.outputFormat ?? ''}
          onChange={({ currentTarget }) =>
            change({ outputFormat: (currentTarget.value || undefined) as Masking['outputFormat'] })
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

/** As many as the host takes, none longer than it takes. */
function wordsOf(text: string): string[] {
  // "甲 乙，甲" gives 甲 and 乙. Separators at either end yield empty strings, which are dropped. A word
  // of 65 characters is left out whole, not cut, and takes none of the 50 places, as the slice
  // comes last.
  return [...new Set(text.split(/[\s，、,]+/))].filter((word) => word && word.length <= 64).slice(0, 50);
}
