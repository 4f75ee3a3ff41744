// Answers the page's requests to import, export and open documents, and to show them in their folder.
import path from 'node:path';
import { toText } from '#shared/simpleValues.ts';
import { SESSION_ATTACHMENT_AREA, type UserFileArea, type WrittenFile } from '#shared/workspaceRecords.ts';
import type { PageRequest } from '#shared/workspaceRequests.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import { isStoreError, storeError } from '../store/errors.ts';
import {
  CODE_TEXT_EXTENSIONS,
  extensionOf,
  SUPPORTED_EXTENSIONS,
  SUPPORTED_IMPORT_EXTENSIONS,
} from '../store/fileKinds.ts';
import type { BytesSource } from '../store/imports.ts';
import { type Channels, readTextFields, toTextList, toTrimmedText } from './channel.ts';

/**
 * The position of '保留两份' in the buttons of chooseImportConflict. Both must change together, or a
 * cancel would import the file.
 */
const KEEP_BOTH_BUTTON = 1;

/**
 * Creates the functions for document requests. The user and the store are looked up in each
 * request and not here, so a later sign-in counts and a missing store fails only the request that
 * needs it.
 */
export function createDocumentChannels(service: LocalWorkspaceService) {
  const { desktop, requireOwnerScope, requireStore } = service;

  /** Imports a file. If its name is taken, asks the user whether to keep both files. Returns null if he cancels. */
  async function importOrAskUser(
    name: string,
    importFile: (conflictAction: 'cancel' | 'rename') => Promise<WrittenFile>,
  ): Promise<WrittenFile | null> {
    try {
      // The first attempt never renames: with 'cancel' a taken name shows up as FILE_EXISTS, and
      // only then is the user asked.
      return await importFile('cancel');
    } catch (error) {
      if (!isStoreError(error, 'FILE_EXISTS')) throw error;
    }
    // The second attempt is outside the try, so its errors reach the page directly.
    return (await chooseImportConflict(name)) === 'rename' ? importFile('rename') : null;
  }

  async function chooseImportConflict(name: string): Promise<'rename' | 'cancel'> {
    const button = await desktop.askUser({
      type: 'warning',
      title: '文件已存在',
      message: `工作空间中已存在“${name}”`,
      detail: '可保留两份并自动重命名，或取消本次导入。',
      buttons: ['取消', '保留两份'],
      noLink: true,
      defaultId: KEEP_BOTH_BUTTON,
      cancelId: 0,
    });
    // Any result other than 1 means cancel, including 0, which the dialog also gives when it is
    // closed.
    return button === KEEP_BOTH_BUTTON ? 'rename' : 'cancel';
  }

  /** Imports the files one after another. Throws at the first failure, but the files imported before it stay. */
  async function importFiles(request: PageRequest<'importFiles'>): Promise<WrittenFile[]> {
    // The user is read once, before any dialog. If somebody else signs in while a dialog is open,
    // the files still go to the user who made the request.
    const workspace = { ownerScope: requireOwnerScope(), ...readTextFields(request, 'workspaceId') };
    const givenPaths = toTextList(request.sourcePaths)
      .map((sourcePath) => sourcePath.trim())
      .filter(Boolean);
    // A list such as [' '] is empty after the filter and opens the dialog, just like a missing
    // list.
    const sourcePaths = givenPaths.length > 0 ? givenPaths : await chooseFilesToImport();
    const store = requireStore();
    // The list is empty only if the user chose nothing in the dialog. That is logged, the loop
    // below does nothing, and the page gets an empty list.
    if (sourcePaths.length === 0) store.noteUserCancelled('document_import', workspace);
    const imported: WrittenFile[] = [];
    // One after another, so that at most one question is open and a file can meet the name of one
    // imported just before it.
    for (const sourcePath of sourcePaths) {
      const file = await importOrAskUser(path.basename(sourcePath), (conflictAction) =>
        store.importFileFromPath({ ...workspace, sourcePath, area: areaOf(request), conflictAction }),
      );
      // A null means that the user cancelled this file; the loop goes on with the next.
      if (file) imported.push(file);
    }
    return imported;
  }

  function chooseFilesToImport(): Promise<string[]> {
    return desktop.showOpenDialog({
      title: '导入到当前本地工作空间',
      properties: ['openFile', 'multiSelections'],
      filters: [{ name: '支持的文档', extensions: [...SUPPORTED_IMPORT_EXTENSIONS] }],
    });
  }

  function importFileBytes(request: PageRequest<'importFileBytes'>): Promise<WrittenFile | null> {
    const workspace = { ownerScope: requireOwnerScope(), ...readTextFields(request, 'workspaceId') };
    const source = givenFileOf(request);
    const store = requireStore();
    // The name is trimmed only for the question. The store gets it as the page sent it.
    return importOrAskUser(source.fileName.trim(), (conflictAction) =>
      store.importFileFromBytes({ ...workspace, ...source, area: areaOf(request), conflictAction }),
    );
  }

  function importSessionAttachment(request: PageRequest<'importSessionAttachment'>): Promise<WrittenFile> {
    const target = {
      ownerScope: requireOwnerScope(),
      ...readTextFields(request, 'workspaceId', 'sessionId'),
    };
    const source = givenFileOf(request);
    // An empty byte array still counts as given. Only undefined and null lead to the path, and
    // with bytes the path is ignored.
    if (source.bytes !== undefined && source.bytes !== null) {
      return requireStore().importSessionAttachment({ ...target, ...source });
    }
    const sourcePath = toTrimmedText(request.sourcePath);
    if (sourcePath === '') throw new Error('ATTACHMENT_SOURCE_INVALID');
    const { fileName } = source;
    // The type that the page named goes along only with bytes, not with a path. A taken name
    // raises no question for attachments.
    return requireStore().importSessionAttachment({ ...target, fileName, sourcePath });
  }

  async function exportDocument(request: PageRequest<'exportDocument'>): Promise<boolean> {
    const ownerScope = requireOwnerScope();
    const store = requireStore();
    const document = { ownerScope, ...readTextFields(request, 'workspaceId', 'fileId') };
    const file = store.findFileRowById(document);
    // Checked before the dialog, so the user isn't asked for a destination in vain. Attachments
    // get the same error as missing files.
    if (!file || file.area === SESSION_ATTACHMENT_AREA) throw storeError('FILE_NOT_FOUND');
    const destinationPath = await desktop.showSaveDialog('导出文件副本', file.name);
    // Null means that the user closed the dialog without a destination. That is an ordinary answer
    // for the page, not an error.
    if (destinationPath === null) {
      store.noteUserCancelled('document_export', document);
      return false;
    }
    return store.exportDocumentToPath({ ...document, destinationPath });
  }

  const resolveRoot = (request: PageRequest<'openWorkspaceFolder'>) =>
    requireStore().resolveWorkspaceRootForSystemOpen({
      ownerScope: requireOwnerScope(),
      ...readTextFields(request, 'workspaceId'),
    });
  /** Finds any file in the workspace's folder, even if the file isn't in the index. */
  const resolveFileByPath = (request: PageRequest<'openPathInSystem' | 'showPathInFolder'>) =>
    requireStore().resolveWorkspacePathForSystemOpen({
      ownerScope: requireOwnerScope(),
      ...readTextFields(request, 'workspaceId', 'relativePath'),
    });
  // Unlike the search by path, this needs the id of an indexed file.
  const resolveFileById = (request: PageRequest<'openDocument' | 'showItemInFolder'>) =>
    requireStore().resolveDocumentPathForSystemOpen({
      ownerScope: requireOwnerScope(),
      ...readTextFields(request, 'workspaceId', 'fileId'),
    });

  return {
    importFiles,
    importFileBytes,
    importSessionAttachment,
    exportDocument,
    // A folder has no format to check, so this goes to the desktop directly.
    openWorkspaceFolder: (request) => desktop.openInSystem(resolveRoot(request)),
    // The check has to wrap the resolved path: if it throws, the desktop is never called.
    openPathInSystem: (request) => desktop.openInSystem(assertSafeToOpen(resolveFileByPath(request))),
    openDocument: (request) => desktop.openInSystem(assertSafeToOpen(resolveFileById(request))),
    // Showing a file in its folder doesn't run it, so every format is allowed here.
    showPathInFolder: (request) => desktop.revealInFolder(resolveFileByPath(request)),
    showItemInFolder: (request) => desktop.revealInFolder(resolveFileById(request)),
  } satisfies Channels;
}

/**
 * Throws unless the file is a document. Opening a program or a script would run it, and the folder may contain
 * anything.
 */
function assertSafeToOpen(target: string): string {
  const extension = extensionOf(target);
  // Both conditions are needed, because the supported formats may include code, which the system
  // could run. '合同.txt' passes, while 'setup.exe' and 'run.sh' are refused.
  if (!SUPPORTED_EXTENSIONS.has(extension) || CODE_TEXT_EXTENSIONS.has(extension)) {
    throw storeError('FORMAT_UNSUPPORTED');
  }
  return target;
}

/** The area and the bytes from the page aren't checked here: the store checks them. */
function areaOf({ area }: PageRequest<'importFiles' | 'importFileBytes'>): UserFileArea {
  // Only a missing area becomes 'my_file'. Any other value, even an empty string, goes on to the
  // store, since the cast checks nothing.
  return (area ?? 'my_file') as UserFileArea;
}

function givenFileOf({
  name,
  bytes,
  mimeType,
}: PageRequest<'importFileBytes' | 'importSessionAttachment'>): BytesSource {
  // Missing texts become empty strings, but missing bytes stay missing, and
  // importSessionAttachment relies on that to choose the path instead.
  return { fileName: toText(name), bytes: bytes as Uint8Array, mimeType: toText(mimeType) };
}
