/**
 * `node:http` without its web client. Importing the module by name also reads the members that load lazily, and one of
 * them brings a second HTTP stack of 12 MB into every program.
 */
export const nodeHttp: typeof import('node:http') = process.getBuiltinModule('node:http');
