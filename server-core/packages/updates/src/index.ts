/** How the programs of this house keep themselves up to date; each program's part is an entry point of its own. */
export * from './choose-release.ts';
export * from './fetch-limited.ts';
export * from './fetch-package.ts';
export * from './install.ts';
export * from './trial.ts';
