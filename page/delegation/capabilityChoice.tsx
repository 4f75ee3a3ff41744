import { DSH_CAPABILITY_RULES } from '#shared/routeDecision.ts';
import { desk } from '../activeWorkspace.ts';
import { arrivalsFor } from '../conversation/attaching.ts';
import { draft } from '../conversation/draft.ts';
import { chooseCapability, chosenCapability } from './capabilities.ts';
import { MaskingSettings } from './maskingSettings.tsx';

/** The list in the question box's menu from which the user chooses a special task (专业能力) for his question. */
export function CapabilityChoice() {
  return (
    <>
      <label>
        专业能力
        <select
          value={chosenCapability()?.capabilityId ?? ''}
          onChange={({ currentTarget }) => chooseCapability(currentTarget.value || undefined)}
        >
          <option value="">不指定</option>
          {DSH_CAPABILITY_RULES.map(({ capabilityId, name, trigger }) => (
            <option key={capabilityId} value={capabilityId} title={trigger}>
              {name}
            </option>
          ))}
        </select>
      </label>
      <EstimatedPoints />
      <MaskingSettings />
    </>
  );
}

/** Shows what the chosen work costs. Masking is done on this computer. */
function EstimatedPoints() {
  const chosen = chosenCapability();
  if (!chosen || draft.value.choices?.masking) return null;
  return <span class="hint">预计 {chosen.estimatedPoints}</span>;
}

/**
 * Shows the chosen work beside the question box, so that the user needn't open the menu to see it. Also shows what it
 * costs and what the cloud gets.
 */
export function ChosenCapability() {
  const chosen = chosenCapability();
  if (!chosen) return null;
  const label = `不用 ${chosen.name}`;
  const { files, choices } = draft.value;
  const hasFiles = files.length > 0 || arrivalsFor(desk.value.conversation).length > 0;
  return (
    <>
      <button type="button" title={label} aria-label={label} onClick={() => chooseCapability(undefined)}>
        {chosen.name}
      </button>
      <EstimatedPoints />
      {/* Warn if no file is attached: the user may think that the previous question's files are sent again. */}
      {!choices?.masking && (
        <span class="hint" role="alert">
          {hasFiles
            ? '附件原文会上传云端，其中的证件号、手机号等不会遮盖'
            : '没有附上文件，云端只会收到这段话'}
        </span>
      )}
    </>
  );
}
