/** In which order a host tries the network's addresses. */
export * from './addresses.ts';
export * from './region.ts';
export { timeoutSignal } from './timeout-signal.ts';
