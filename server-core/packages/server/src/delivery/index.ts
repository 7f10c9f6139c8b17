/** Delivers envelopes, and tells their senders what became of them. */
export { createDelivery, type Delivery } from './deliver.ts';
export { createDeliveredCounter, type DeliveredCounter } from './delivered-counter.ts';
export { payerOf } from './local.ts';
export { createScheduledSends, type ScheduledSends } from './scheduled.ts';
export type * from './types.ts';
