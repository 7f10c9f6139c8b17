/** What host apps and the bot API use of the client library. */

export { bytesToB64 } from '@tarvesk/crypto/base64';
export * from './client/host-view.ts';
export { RequestError } from './client/net/request-error.ts';
export {
  BANK_CHECK_CONFIRM_MS,
  BANK_CHECK_RETRY_MS,
  type BankCheckRecord,
  bankCheckDue,
  bankCheckMark,
} from './client/wallet/roll-call.ts';
export { TRAFFIC_CATS, type TrafficCat, TrafficMeter, trafficDayKey } from './traffic/meter.ts';
export {
  type CountingFetch,
  meteredFetch,
  trafficCatOfAtt,
  trafficCatOfMime,
} from './traffic/metered-fetch.ts';

// Later, a registration would break off half-way, with the name taken.
if (!('withResolvers' in Promise))
  throw new Error('@tarvesk/client needs Node.js 22, or a browser of 2024 or later');
