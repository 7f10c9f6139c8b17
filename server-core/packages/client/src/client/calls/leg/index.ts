/** The media leg of a call, also for hosts that signal on their own. */
export { Call } from './call.ts';
export { CTRL, CTRL_CAND, CTRL_NACK, CTRL_PLI, CTRL_REPORT } from './control.ts';
export { parseRelay } from './relay-address.ts';
export { connectRelayWs } from './relay-link.ts';
export { FRAME_OVERHEAD, takeCallTraffic } from './traffic.ts';
export type { CallOptions, CallPath, RelayCandidate, TransportInfo, UdpSettings } from './types.ts';
