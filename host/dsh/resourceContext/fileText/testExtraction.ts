// Creates the document extraction for tests. It works as in the application, but doesn't need a build.
import { symlinkSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { temporaryFolder } from '../../../common/testFolder.ts';
import type { DocumentTextExtractionInput } from './documentExtraction.ts';
import type { DocumentReadersDeps } from './documentReaders.ts';
import { createDocumentExtraction } from './documentText.ts';

export function createTestExtraction(t: TestContext, readerOptions: Partial<DocumentReadersDeps> = {}) {
  const appPath = temporaryFolder(t);
  const engineFolder = path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
  // The build copies data folders from the PDF engine's package to `dist`. Here, `dist` is a link to this package.
  symlinkSync(engineFolder, path.join(appPath, 'dist'), 'junction');
  symlinkSync(path.dirname(engineFolder), path.join(appPath, 'node_modules'), 'junction');
  const readerScript = path.join(import.meta.dirname, 'readerProcess.ts');
  const extraction = createDocumentExtraction({ appPath: () => appPath, readerScript, ...readerOptions });
  return {
    extraction,
    extract: (
      extension: string,
      bytes: Uint8Array,
      inputOptions: Partial<DocumentTextExtractionInput> = {},
    ) =>
      extraction.extractDocumentText({
        extension,
        bytes,
        byteBudget: 4_194_304,
        maxPages: 300,
        ...inputOptions,
      }),
  };
}
