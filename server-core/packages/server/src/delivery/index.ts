/** One envelope to one recipient, and what becomes of it. */
export { createDelivery } from './deliver.ts';
export { createDeliveredCounter } from './delivered-counter.ts';
export { payerOf } from './local.ts';
export { createScheduledSends } from './scheduled.ts';
export type * from './types.ts';
