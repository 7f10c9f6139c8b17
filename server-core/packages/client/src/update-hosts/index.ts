/** The network's addresses, in the order in which an app should try them. */
export { timeoutSignal } from '../util/timeout-signal.ts';
export * from './addresses.ts';
export * from './region.ts';
