/** In which order a host tries the network's addresses. */
export { timeoutSignal } from '../util/timeout-signal.ts';
export * from './addresses.ts';
export * from './region.ts';
