/** What homeserver and client say to each other: types and plain data that both build on. */
export * from '@tarvesk/basics/json';
export * from './changed.ts';
export * from './device-info.ts';
export * from './envelope.ts';
export * from './frames.ts';
export * from './gone.ts';
export * from './ids.ts';
export * from './limits.ts';
export * from './passing.ts';
export * from './paths.ts';
export * from './queues.ts';
export * from './retention.ts';
export * from './times.ts';
