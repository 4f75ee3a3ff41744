// The knowledge bases that the user keeps in the cloud, and those that the agent may search for the next question.
import { signal } from '@preact/signals';
import { askBackend } from '../account/account.ts';
import { changeDraft, draft } from '../conversation/draft.ts';

export interface KnowledgeBase {
  readonly id: string;
  readonly name: string;
}

export const knowledgeBases = signal<readonly KnowledgeBase[]>([]);

export async function loadKnowledgeBases(): Promise<void> {
  knowledgeBases.value = await askBackend<readonly KnowledgeBase[]>('knowledge-bases');
}

export function chosenKnowledgeBases(): readonly KnowledgeBase[] {
  return draft.value.choices?.knowledgeBases ?? [];
}

export function toggleKnowledgeBase(base: KnowledgeBase): void {
  const chosen = chosenKnowledgeBases();
  const others = chosen.filter(({ id }) => id !== base.id);
  const next = others.length < chosen.length ? others : [...others, base];
  changeDraft({ choices: { ...draft.value.choices, knowledgeBases: next } });
}
