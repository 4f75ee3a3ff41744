// Saves the documents that a task creates in its workspace. Each gets a new name, so that no file is overwritten.
import { randomUUID } from 'node:crypto';
import { cutText } from '#shared/simpleValues.ts';
import type { CreatedDocument } from '#shared/workspaceRecords.ts';
import { cutBeforePath, errorText } from '../../common/errorText.ts';
import { isStoreError } from '../store/errors.ts';
import { mimeForExtension } from '../store/fileKinds.ts';
import type { CloudAccess } from './cloudAccess.ts';
import { type ContextFileText, MAX_EXCERPT_LENGTH } from './materials.ts';
import { type LocalWorkspaceTask, type TaskContext, TaskFailure } from './task.ts';

/**
 * The first attempt uses the plain name and later ones add a number, so the possible endings are
 * none, -2, -3, -4 and -5.
 */
const MAX_NAME_ATTEMPTS = 5;
const MAX_STEM_LENGTH = 50;
const MAX_HEADING_LENGTH = 60;
const DEFAULT_NAME = 'AI产物';
const MIN_WORD_FILE_BYTES = 5;
const WORD_MIME_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';
const MARKDOWN_MIME_TYPE = 'text/markdown';

export interface LocalResultArtifact {
  readonly artifact_id: string;
  readonly origin: 'local';
  readonly sync_policy: 'never';
  readonly local_file_id: string;
  readonly name: string;
  readonly mime_type: string;
  readonly size: number;
  readonly created_at: string;
  readonly open_behavior: 'pc_only';
}

export interface ProposedDocument {
  readonly title: string;
  readonly markdown: string;
  readonly documentType: string;
  readonly archetype: string;
  readonly documentModel: object | null;
}

/** Saves the document as a Word file, which the cloud creates. If that fails, saves it as Markdown. */
export async function writeProposedDocument(
  context: TaskContext,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
  proposed: ProposedDocument,
): Promise<LocalResultArtifact> {
  const bytes = await exportAsWord(cloudAccess, proposed);
  // The export turns its own errors into null, so this check has to stand outside it. If it
  // throws, nothing is saved, not even the Markdown file.
  cloudAccess.ensureCurrent();
  const stem = toNamePart(proposed.title, MAX_STEM_LENGTH) || DEFAULT_NAME;
  const { store } = context;
  if (bytes === null) {
    context.log('word export unavailable, falling back to markdown file');
    return writeMarkdown(context, cloudAccess, task, stem, () => proposed.markdown);
  }
  return writeUnderFreeName(
    context,
    cloudAccess,
    task,
    { stem, extension: '.docx', mimeType: WORD_MIME_TYPE },
    async (target) => ({
      created: await store.createBinaryDocument({ ...target, bytes }),
      size: bytes.length,
    }),
  );
}

/** Saves a document that the host writes without the cloud: the instruction, and excerpts from the files. */
export function writeExcerptDocument(
  context: TaskContext,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
  instruction: string,
  texts: readonly ContextFileText[],
): Promise<LocalResultArtifact> {
  // The heading repeats the file name, which differs from attempt to attempt. So this function
  // runs anew for each one, and the heading of a second attempt ends in -2.
  const buildContent = (fileName: string) => {
    const heading = toNamePart(fileName.replace(/\.md$/, ''), MAX_HEADING_LENGTH) || '产物';
    const time = new Date(context.clock.now()).toISOString();
    // Each file gives four lines, and the empty ones separate the Markdown blocks. Without files
    // the list is empty, and the section below is left out together with its heading.
    const sources = texts.flatMap(({ name, text, truncated }) => [
      `### ${name}${truncated ? '（内容过长，仅截取开头部分）' : ''}`,
      '',
      cutText(text, MAX_EXCERPT_LENGTH),
      '',
    ]);
    return [
      `# ${heading}`,
      '',
      `- 生成时间：${time}`,
      `- 触发指令：${instruction}`,
      '',
      ...(sources.length > 0 ? ['## 参考的本机材料', '', ...sources] : []),
      '---',
      '',
      '本产物由PC端根据指令在本机生成，权威副本保存在本机工作空间。',
      '',
    ].join('\n');
  };
  return writeMarkdown(context, cloudAccess, task, DEFAULT_NAME, buildContent);
}

function writeMarkdown(
  context: TaskContext,
  cloudAccess: CloudAccess,
  task: LocalWorkspaceTask,
  stem: string,
  buildContent: (fileName: string) => string,
): Promise<LocalResultArtifact> {
  return writeUnderFreeName(
    context,
    cloudAccess,
    task,
    { stem, extension: '.md', mimeType: MARKDOWN_MIME_TYPE },
    async (target) => {
      const content = buildContent(target.relativePath);
      const created = await context.store.createDocument({ ...target, content });
      // The size counts UTF-8 bytes, not characters: '产物' has 2 characters but 6 bytes.
      return { created, size: Buffer.byteLength(content) };
    },
  );
}

interface DocumentTarget {
  readonly ownerScope: string;
  readonly workspaceId: string;
  readonly relativePath: string;
  readonly area: 'output_file';
}

/**
 * Calls `write` with one name after another until the store accepts one. The store itself decides
 * whether a name is taken, so there is no separate check that could be outdated by the time of the
 * write. `write` also returns the size, because the content may depend on the name.
 */
async function writeUnderFreeName(
  { clock }: TaskContext,
  cloudAccess: CloudAccess,
  { localWorkspaceId: workspaceId }: LocalWorkspaceTask,
  {
    stem,
    extension,
    mimeType,
  }: { readonly stem: string; readonly extension: string; readonly mimeType: string },
  write: (target: DocumentTarget) => Promise<{ readonly created: CreatedDocument; readonly size: number }>,
): Promise<LocalResultArtifact> {
  // Read once, so that all attempts share one time and `created_at` matches the time in the name.
  const createdAt = new Date(clock.now()).toISOString();
  // At 2025-01-02T03:04:05.678Z, the stem 'Plan' gives 'Plan-2025-01-02T03-04-05': the cut at 19
  // characters drops the milliseconds and the Z. Two documents with the same stem in the same
  // second therefore start from the same name, and the second one needs a number.
  const baseName = `${stem}-${createdAt.replace(/[:.]/g, '-').slice(0, 19)}`;
  let failureText = '';
  for (let attempt = 1; attempt <= MAX_NAME_ATTEMPTS; attempt += 1) {
    // This stands outside the `try`, so its error reaches the caller unchanged and doesn't become
    // a `TaskFailure`.
    cloudAccess.ensureCurrent();
    const name = `${baseName}${attempt === 1 ? '' : `-${attempt}`}${extension}`;
    try {
      const { ownerScope } = cloudAccess;
      const { created, size } = await write({
        ownerScope,
        workspaceId,
        relativePath: name,
        area: 'output_file',
      });
      return {
        artifact_id: `artifact_${randomUUID().replaceAll('-', '')}`,
        origin: 'local',
        sync_policy: 'never',
        local_file_id: created.file_id,
        name,
        mime_type: mimeType,
        size,
        created_at: createdAt,
        open_behavior: 'pc_only',
      };
    } catch (error) {
      failureText = cutBeforePath(errorText(error));
      // Another name can only help against a version conflict. Any other error ends the loop at
      // once, and its text goes into the failure below.
      if (!isStoreError(error, 'VERSION_CONFLICT')) break;
    }
  }
  throw new TaskFailure('failed_local_write', `本机文件写入失败：${failureText || '未知错误'}`);
}

async function exportAsWord(
  cloudAccess: CloudAccess,
  proposed: ProposedDocument,
): Promise<Uint8Array | null> {
  const { title, markdown, documentType, archetype, documentModel } = proposed;
  try {
    const body = {
      title: title || DEFAULT_NAME,
      markdown,
      ...(documentType ? { document_type: documentType } : {}),
      ...(archetype ? { archetype } : {}),
      ...(documentModel ? { document_model: documentModel } : {}),
    };
    const bytes = await cloudAccess.fetchFile('/document-writing/export/word', {
      body,
      type: mimeForExtension('.docx'),
    });
    return bytes.length >= MIN_WORD_FILE_BYTES ? bytes : null;
  } catch {
    return null;
  }
}

/**
 * Replaces each run of these characters with one underscore: 'Q1: a/b' becomes 'Q1_a_b'. Slashes
 * must go because the result becomes part of a relative path, where they would mean folders. The
 * cut comes last, so the limit applies to the finished text.
 */
function toNamePart(text: string, maxLength: number): string {
  return cutText(text.replace(/[\\/:*?"<>|\s]+/g, '_'), maxLength);
}
