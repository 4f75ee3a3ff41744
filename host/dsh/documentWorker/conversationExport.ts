// Exports a conversation as a Word or PDF file. The document worker creates the file, and the page saves it.
import type { ConversationToExport, ExportedConversation } from '#shared/protocol/agentRequests.ts';
import { EXPORT_FAILURE_MESSAGES } from '#shared/protocol/bridgeTables.ts';
import { isWholeNumber, textOrEmpty } from '#shared/simpleValues.ts';
import { errorText } from '../../common/errorText.ts';
import { documentToolsLogger, type LogDelegate } from './logger.ts';
import {
  createDocumentWorkerSource,
  type DocumentWorkerSource,
  type WorkerLocations,
} from './sharedManager.ts';
import { workerErrorCode, workerGoneCode } from './workerProcess.ts';

/**
 * The kind tells the caller why an export failed without reading the message. Not each message is
 * fit to be shown: some are plain technical English.
 */
export class ConversationExportError extends Error {
  /** If this is `needs-restart`, the error's message is written for the user. */
  readonly kind: 'unavailable' | 'needs-restart' | 'invalid-request' | 'render-failed';

  constructor(kind: ConversationExportError['kind'], message: string) {
    super(message);
    this.kind = kind;
  }
}

/**
 * Gives the media type that the worker must return for a format. An answer of the other type is
 * refused, so a page that asked for a PDF can't get a Word file.
 */
const MEDIA_TYPE_BY_FORMAT: Readonly<Record<ConversationToExport['format'], string>> = {
  word: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  pdf: 'application/pdf',
};

/** Throws a `ConversationExportError` if the export fails. */
type ExportConversation = (conversation: ConversationToExport) => Promise<ExportedConversation>;

export interface ConversationExportDeps extends WorkerLocations {
  /** If given, used instead of the shared manager. */
  readonly getWorkerManager?: DocumentWorkerSource;
  readonly logger?: LogDelegate;
}

/**
 * Returns the function that exports. It fetches the manager on each export, so a manager that
 * appears later is still found.
 */
export function createConversationExportInvoker(deps: ConversationExportDeps): ExportConversation {
  const { getWorkerManager = createDocumentWorkerSource(deps) } = deps;
  const logger = documentToolsLogger(deps.logger, 'conversationExport');

  return async ({ title, format, messages }) => {
    const manager = getWorkerManager();
    // Made ahead because two places need it: no manager at all, and a failed start without a
    // message about a restart.
    const unavailableError = new ConversationExportError(
      'unavailable',
      EXPORT_FAILURE_MESSAGES.workerUnavailable,
    );
    if (manager === null) throw unavailableError;
    // The cause goes to the log, while the caller gets an error with a fixed message or the
    // manager's own request to restart.
    const call = await manager.ensure().catch((error) => {
      logger.warn(`conversation export worker unavailable: ${errorText(error)}`);
      const restartMessage = manager.needsRestart?.();
      throw restartMessage ? new ConversationExportError('needs-restart', restartMessage) : unavailableError;
    });
    // Copies just three fields of each message and uses the worker's spelling `created_at`. Other
    // fields of a message aren't sent.
    const conversation = {
      title,
      format,
      messages: messages.map(({ role, content, createdAt }) => ({ role, content, created_at: createdAt })),
    };
    const answer = await call('export_conversation', conversation).catch((error) => {
      logger.warn(`conversation export worker call failed: ${errorText(error)}`);
      throw toExportError(error);
    });
    // The worker's answer is unchecked data. A field that is missing or of the wrong type becomes
    // an empty string or -1, which the checks below refuse, so they need no type tests of their
    // own.
    const exported = {
      filename: textOrEmpty(answer.filename),
      mediaType: textOrEmpty(answer.media_type),
      sizeBytes: isWholeNumber(answer.size) ? answer.size : -1,
      contentB64: textOrEmpty(answer.content_b64),
    };
    // Looks for content and a positive size, but doesn't compare the two.
    const isWhole = exported.contentB64 !== '' && exported.sizeBytes > 0;
    if (!isWhole || !isSafeFilename(exported.filename) || exported.mediaType !== MEDIA_TYPE_BY_FORMAT[format])
      throw new ConversationExportError('render-failed', 'conversation export response failed validation');
    return exported;
  };
}

/**
 * Sorts a failed request. Rejected parameters are the request's fault, a worker that has gone away
 * may be back later, and the rest counts as a failure to create the file.
 */
function toExportError(error: unknown): ConversationExportError {
  const code = workerErrorCode(error);
  if (code === 'invalid-params')
    return new ConversationExportError('invalid-request', 'conversation export params rejected by worker');
  // A worker that was shut down counts as gone, just like one that broke off.
  const isGone = workerGoneCode(error) !== null || code === 'DOCUMENT_TOOL_WORKER_SHUTDOWN';
  return new ConversationExportError(
    isGone ? 'unavailable' : 'render-failed',
    EXPORT_FAILURE_MESSAGES.exportFailed,
  );
}

/** True for a plain file name, which can't lead into another folder. */
function isSafeFilename(name: string): boolean {
  // Separators of both kinds are refused on each platform, so `a/b.pdf` and `a\b.pdf` both fail.
  // Dots are a problem just when they are the whole name: `..` fails, `a..pdf` passes.
  return name.length >= 1 && name.length <= 200 && !/[/\\\r\n\0]/.test(name) && name !== '.' && name !== '..';
}
