import { MAX_MOUNTED_KB_IDS } from '#shared/protocol/bridgeTables.ts';
import { chosenKnowledgeBases, knowledgeBases, toggleKnowledgeBase } from './knowledgeBases.ts';

/** Lets the user choose which knowledge bases the agent searches. Shown in the menu of the question box. */
export function KnowledgeBaseChoice() {
  const chosenIds = new Set(chosenKnowledgeBases().map(({ id }) => id));
  const isFull = chosenIds.size >= MAX_MOUNTED_KB_IDS;
  return (
    <fieldset>
      <legend>检索知识库{isFull && `（最多 ${MAX_MOUNTED_KB_IDS} 个）`}</legend>
      {knowledgeBases.value.map((base) => (
        <label key={base.id}>
          <input
            type="checkbox"
            checked={chosenIds.has(base.id)}
            disabled={isFull && !chosenIds.has(base.id)}
            onChange={() => toggleKnowledgeBase(base)}
          />
          {base.name}
        </label>
      ))}
    </fieldset>
  );
}

/** Shows the chosen knowledge bases beside the question, so that the user doesn't have to open the menu to see them. */
export function ChosenKnowledgeBases() {
  return chosenKnowledgeBases().map((base) => (
    <button
      type="button"
      key={base.id}
      title={`不检索 ${base.name}`}
      aria-label={`不检索 ${base.name}`}
      onClick={() => toggleKnowledgeBase(base)}
    >
      知识库：{base.name}
    </button>
  ));
}
