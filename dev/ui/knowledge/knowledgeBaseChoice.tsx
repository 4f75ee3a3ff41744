import { chosenKnowledgeBases, knowledgeBases, toggleKnowledgeBase } from './knowledgeBases.ts';

/** In the question box's menu. */
export function KnowledgeBaseChoice() {
  const chosen = new Set(chosenKnowledgeBases().map(({ id }) => id));
  return (
    <fieldset>
      <legend>检索知识库</legend>
      {knowledgeBases.value.map((base) => (
        <label key={base.id}>
          <input type="checkbox" checked={chosen.has(base.id)} onChange={() => toggleKnowledgeBase(base)} />
          {base.name}
        </label>
      ))}
    </fieldset>
  );
}

/** With the question, so that nobody has to open the menu to see them. */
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
