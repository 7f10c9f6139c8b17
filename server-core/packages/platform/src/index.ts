export * from './app-error.ts';
export * from './sqlite.ts';
