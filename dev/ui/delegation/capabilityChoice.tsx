import { capabilities, chooseCapability, chosenCapability } from './capabilities.ts';

/** In the question box's menu. */
export function CapabilityChoice() {
  return (
    <label>
      交给云端专业能力
      <select
        value={chosenCapability()?.capabilityId ?? ''}
        onChange={({ currentTarget }) => chooseCapability(currentTarget.value || undefined)}
      >
        <option value="">不指定</option>
        {capabilities.map(({ capabilityId, name, trigger }) => (
          <option key={capabilityId} value={capabilityId} title={trigger}>
            {name}
          </option>
        ))}
      </select>
    </label>
  );
}

/** With the question, so that nobody has to open the menu to see it. */
export function ChosenCapability() {
  const chosen = chosenCapability();
  if (!chosen) return null;
  const label = `不交给 ${chosen.name}`;
  return (
    <button type="button" title={label} aria-label={label} onClick={() => chooseCapability(undefined)}>
      云端：{chosen.name}
    </button>
  );
}
