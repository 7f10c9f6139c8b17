/** The client library, as host apps and the bot API import it. */

export { ERROR_CODES, type ErrorCode } from '@tarvesk/basics';
export { bytesToB64 } from '@tarvesk/crypto/base64';
export * from './client/host-view.ts';
export { errorCode, RequestError } from './client/net/request-error.ts';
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
