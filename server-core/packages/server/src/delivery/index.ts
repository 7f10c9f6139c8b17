/** One envelope to one recipient, and what becomes of it. */
export { createDelivery, type Delivery } from './deliver.ts';
export { createDeliveredCounter, type DeliveredCounter } from './delivered-counter.ts';
export { payerOf } from './local.ts';
export { createScheduledSends, type ScheduledSends } from './scheduled.ts';
export type * from './types.ts';
