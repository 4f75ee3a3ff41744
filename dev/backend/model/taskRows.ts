// The tasks that the scripted model knows. A question may match several rows: the first of them is used, so their
// order matters.
import { readNamedFile } from './caseFiles.ts';
import { requestFormalOpinion } from './delegation.ts';
import { convertToPdf, writeWord } from './documents.ts';
import { askFirst, draftLetterWithCaseFiles, readDraft } from './drafts.ts';
import { fillPleading, listEvidence, maskFiles, reviewContract } from './materials.ts';
import { writeFiles } from './presentedFiles.ts';
import { answerFromMemory, askKnowledgeBases, followSkill } from './research.ts';
import { divideWork } from './subAgents.ts';
import { createSearchRow, type TaskRow } from './taskRow.ts';

export const ROWS: readonly TaskRow[] = [
  divideWork,
  answerFromMemory,
  requestFormalOpinion,
  writeFiles,
  convertToPdf,
  writeWord,
  followSkill,
  reviewContract,
  maskFiles,
  fillPleading,
  listEvidence,
  draftLetterWithCaseFiles,
  readDraft,
  askFirst,
  createSearchRow('web_search', /(?<!物)联网|最新消息/, '联网查资料'),
  createSearchRow('case_search', /类案|判例/, '查类案'),
  askKnowledgeBases,
  readNamedFile,
  createSearchRow('legal_retrieval', /法条|法.{0,10}规定|(?<!合同|协议)第.{1,6}条/, '查法条'),
];
