// What the scripted model does with which words. The first row that fits counts, so the order is part of the table:
// a question often holds the words of several.
import { readNamedFile } from './caseFiles.ts';
import { formalOpinion } from './delegation.ts';
import { convertToPdf, writeWord } from './documents.ts';
import { askFirst, readDraft, writeDraft } from './drafts.ts';
import { fillPleading, maskFiles, orderEvidence, reviewContract } from './materials.ts';
import { writeFiles } from './presentedFiles.ts';
import { askKnowledgeBases, followSkill, fromMemory } from './research.ts';
import { type Row, search } from './row.ts';
import { divideWork } from './subAgents.ts';

export const ROWS: readonly Row[] = [
  divideWork,
  fromMemory,
  formalOpinion,
  writeFiles,
  convertToPdf,
  writeWord,
  reviewContract,
  maskFiles,
  fillPleading,
  orderEvidence,
  writeDraft,
  readDraft,
  askFirst,
  search('web_search', /联网|最新消息/),
  search('case_search', /类案|判例/),
  askKnowledgeBases,
  followSkill,
  readNamedFile,
  search('legal_retrieval', /法条|法律规定|第.{1,6}条/),
];
