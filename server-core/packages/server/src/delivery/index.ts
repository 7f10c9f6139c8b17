export { createDelivery } from './deliver.ts';
export { createScheduledSends } from './scheduled.ts';
