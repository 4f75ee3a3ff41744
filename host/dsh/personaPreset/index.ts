// What gives the engine's sessions the product's persona and takes the engine's unsafe tools from them. Which of
// the two forms serves depends on the engine's version.
export * from './presetDirectory.ts';
export * from './presetEntries.ts';
export * from './presetPatchRow.ts';
