// Gives sessions a changed copy of the engine's standard preset, with the product's persona and without unsafe tools.
// For engines before version 0.2, presetDirectory.ts creates the copy, for newer engines presetPatchRow.ts.
export * from './presetDirectory.ts';
export * from './presetEntries.ts';
export * from './presetPatchRow.ts';
