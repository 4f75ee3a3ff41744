/*
 * Checks how the PDF engine is prepared when its packages and data folders are missing, and how
 * the geometry classes that then take over calculate. The first test sets global variables of the
 * process and doesn't reset them, so it needs a process in which no other code has defined them.
 */
import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../common/testFolder.ts';
import { MinimalDOMMatrix, MinimalPath2D } from './minimalGeometry.ts';
import { createPdfEngine } from './pdfEngine.ts';

test('without the native canvas, the PDF engine gets simple geometry classes, and only paths of data folders that exist', async (t) => {
  const appPath = temporaryFolder(t);
  mkdirSync(path.join(appPath, 'public/cmaps'), { recursive: true });
  const engine = createPdfEngine(() => appPath);
  engine.ensurePdfEngineGlobals();
  const { DOMMatrix, Path2D } = globalThis as { DOMMatrix?: unknown; Path2D?: unknown };
  assert.deepEqual([DOMMatrix, Path2D], [MinimalDOMMatrix, MinimalPath2D]);
  assert.equal(engine.getPdfEngineCanvasFactory(), null);
  // `dist` is searched before `public`, and a folder in neither gets no key. The path must end
  // with a slash.
  const foundPaths = { cMapUrl: `${path.join(appPath, 'public', 'cmaps')}/` };
  assert.deepEqual(await engine.resolvePdfResourcePaths(), foundPaths);
  // The first result is kept for the life of the engine, so a folder that is created later adds no
  // `wasmUrl`.
  mkdirSync(path.join(appPath, 'dist/wasm'), { recursive: true });
  assert.deepEqual(await engine.resolvePdfResourcePaths(), foundPaths);
  const engineWithoutFolder = createPdfEngine(() => {
    throw new Error('no application');
  });
  assert.deepEqual(await engineWithoutFolder.resolvePdfResourcePaths(), {});
});

test('a matrix can be created from arrays and strings, and be moved, scaled, rotated and inverted', () => {
  const matrix = (value?: unknown) => new MinimalDOMMatrix(value);
  const doublingMatrix = matrix([2, 0, 0, 2, 10, 20]);
  // Of 16 values, those at indexes 0, 1, 4, 5, 12 and 13 are used. The matrix 1, 2, 2, 4 has no
  // inverse, because 1 × 4 − 2 × 2 is 0.
  const matrixCases: [MinimalDOMMatrix, string][] = [
    [matrix(Array.from({ length: 16 }, (_, index) => index + 1)), '1, 2, 5, 6, 13, 14'],
    [matrix([1, 'text', 0, 1, 5, 5]), '1, 0, 0, 1, 5, 5'],
    [matrix('matrix(1, -.5, 0, 1e1, 0, 3)'), '1, -0.5, 0, 10, 0, 3'],
    [matrix([1, 2, 3, 4, 5]), '1, 0, 0, 1, 0, 0'],
    [matrix({ ...doublingMatrix }), '1, 0, 0, 1, 0, 0'],
    [doublingMatrix.inverse(), '0.5, 0, 0, 0.5, -5, -10'],
    [matrix([1, 2, 2, 4, 0, 0]).inverse(), '0, 0, 0, 0, 0, 0'],
    [matrix().translate(5), '1, 0, 0, 1, 5, 0'],
    [doublingMatrix.translate(1, 1).scale(2), '4, 0, 0, 4, 12, 22'],
    [matrix([1, 0, 0, 1, 1, 0]).preMultiplySelf(doublingMatrix), '2, 0, 0, 2, 12, 20'],
  ];
  // The comma in the pattern keeps -0.5 unchanged.
  for (const [result, fields] of matrixCases)
    assert.equal(`${result}`.replaceAll('-0,', '0,'), `matrix(${fields})`);
  assert.deepEqual(doublingMatrix.transformPoint({ x: 1, y: 1 }), { x: 12, y: 22, z: 0, w: 1 });
  // The sine and cosine are rounded, so the result is compared with a tolerance.
  assert.ok(matrix().rotate(90).transformPoint({ x: 1 }).y > 0.999);

  const line = new MinimalPath2D();
  line.moveTo();
  line.closePath();
  assert.deepEqual(line.operations, ['moveTo', 'closePath']);
});
