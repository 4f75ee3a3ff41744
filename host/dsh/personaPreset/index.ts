// Changes the engine's standard preset for sessions: the model gets the product's persona, and unsafe tools are
// removed. presetDirectory.ts does this for engines before version 0.2, presetPatchRow.ts for newer ones.
export * from './presetDirectory.ts';
export * from './presetEntries.ts';
export * from './presetPatchRow.ts';
