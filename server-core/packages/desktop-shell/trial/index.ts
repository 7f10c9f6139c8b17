/** Shells to develop and test desktop programs with. They lie beside `src`, so that no release carries them. */
export * from './chromium.ts';
export * from './recorded.ts';
