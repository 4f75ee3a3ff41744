// Prepares the PDF engine to run outside a web page. It needs geometry classes, a canvas, its data files, and its
// worker code in the same process. The engine is loaded with the first PDF file, because other documents don't need it.
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import type { PdfResourcePaths } from '../documentExtraction.ts';
import { MinimalDOMMatrix, MinimalPath2D } from './minimalGeometry.ts';

export type NativeCanvas = typeof import('@napi-rs/canvas');
type Canvas = import('@napi-rs/canvas').Canvas;
type CanvasContext = import('@napi-rs/canvas').SKRSContext2D;

interface CanvasEntry {
  canvas: Canvas | null;
  context: CanvasContext | null;
}

/** Names of the folders that the build copies out of the engine's package. */
const RESOURCE_FOLDERS = {
  cMapUrl: 'cmaps',
  standardFontDataUrl: 'standard_fonts',
  wasmUrl: 'wasm',
} satisfies Record<keyof PdfResourcePaths, string>;

/** The global variables in which the engine looks for classes and for its worker code. */
const engineGlobals = globalThis as {
  DOMMatrix?: unknown;
  Path2D?: unknown;
  pdfjsWorker?: { readonly WorkerMessageHandler?: unknown };
};

export type PdfEngine = ReturnType<typeof createPdfEngine>;

/** `appPath` is the folder of the application's package.json. */
export function createPdfEngine(appPath: () => string) {
  let canvasFactory: ReturnType<typeof createCanvasFactory> | null | undefined;
  let resourcePaths: PdfResourcePaths | undefined;

  /**
   * Returns null if the native canvas can't be loaded. The text of PDF pages can be read without it, but the pages
   * can't be drawn.
   */
  function loadNativeCanvas(): NativeCanvas | null {
    try {
      return createRequire(path.join(appPath(), 'package.json'))('@napi-rs/canvas') ?? null;
    } catch {
      return null;
    }
  }

  function ensurePdfEngineGlobals(): void {
    if (engineGlobals.DOMMatrix && engineGlobals.Path2D) return;
    const canvas = loadNativeCanvas();
    engineGlobals.DOMMatrix ??= canvas?.DOMMatrix ?? MinimalDOMMatrix;
    engineGlobals.Path2D ??= canvas?.Path2D ?? MinimalPath2D;
  }

  /**
   * Loads the engine's worker code into this process. If this returns false, the engine tries to find the code itself.
   */
  async function ensurePdfEngineInProcessWorker(): Promise<boolean> {
    if (engineGlobals.pdfjsWorker?.WorkerMessageHandler) return true;
    try {
      // @ts-expect-error The package has no types for this half.
      const { WorkerMessageHandler } = await import('pdfjs-dist/legacy/build/pdf.worker.mjs');
      if (!WorkerMessageHandler) return false;
      engineGlobals.pdfjsWorker = { WorkerMessageHandler };
      return true;
    } catch {
      return false;
    }
  }

  function getPdfEngineCanvasFactory() {
    if (canvasFactory === undefined) {
      const createCanvas = loadNativeCanvas()?.createCanvas;
      canvasFactory = createCanvas ? createCanvasFactory(createCanvas) : null;
    }
    return canvasFactory;
  }

  async function resolvePdfResourcePaths(): Promise<PdfResourcePaths> {
    resourcePaths ??= findResourcePaths(appPath);
    return resourcePaths;
  }

  return {
    loadNativeCanvas,
    ensurePdfEngineGlobals,
    ensurePdfEngineInProcessWorker,
    getPdfEngineCanvasFactory,
    resolvePdfResourcePaths,
    /**
     * Loads the engine. Returns its function for opening documents, the options to use for every document, and the
     * codes of drawing operations.
     */
    async load(customPaths?: PdfResourcePaths) {
      ensurePdfEngineGlobals();
      await ensurePdfEngineInProcessWorker();
      const { getDocument, OPS, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs');
      const CanvasFactory = getPdfEngineCanvasFactory();
      const options = {
        useSystemFonts: false,
        verbosity: VerbosityLevel.ERRORS,
        cMapPacked: true,
        ...(CanvasFactory && { CanvasFactory }),
        ...(customPaths ?? (await resolvePdfResourcePaths())),
      };
      return { getDocument, options, operations: OPS };
    },
  };
}

function findResourcePaths(appPath: () => string): PdfResourcePaths {
  try {
    const root = appPath();
    const foundPaths = Object.entries(RESOURCE_FOLDERS).flatMap(([key, name]) => {
      const folder = ['dist', 'public'].map((base) => path.join(root, base, name)).find(existsSync);
      return folder === undefined ? [] : [[key, `${folder}/`]];
    });
    return root === '' ? {} : Object.fromEntries(foundPaths);
  } catch {
    return {};
  }
}

function createCanvasFactory(createCanvas: (width: number, height: number) => Canvas | null) {
  const checkSize = (width: number, height: number) => {
    if (width <= 0 || height <= 0) throw new Error('Invalid canvas size');
  };
  const requireCanvas = ({ canvas }: CanvasEntry): Canvas => {
    if (!canvas) throw new Error('Canvas is not specified');
    return canvas;
  };
  return class NativeCanvasFactory {
    create(width: number, height: number): CanvasEntry {
      checkSize(width, height);
      const canvas = createCanvas(width, height);
      if (!canvas) throw new Error('ocr canvas unavailable');
      return { canvas, context: canvas.getContext('2d') };
    }
    reset(entry: CanvasEntry, width: number, height: number): void {
      const canvas = requireCanvas(entry);
      checkSize(width, height);
      canvas.width = width;
      canvas.height = height;
    }
    destroy(entry: CanvasEntry): void {
      const canvas = requireCanvas(entry);
      canvas.width = 0;
      canvas.height = 0;
      entry.canvas = null;
      entry.context = null;
    }
  };
}
