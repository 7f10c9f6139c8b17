/** Requests to the own homeserver. */
import type { Fields } from '@tarvesk/wire';
import type { TrafficCat } from '../../traffic/meter.ts';
import type { CountingFetch } from '../../traffic/metered-fetch.ts';

export interface NetMembers {
  /** Smoothed round-trip time, ms. */
  _rtt?: number;
  /** Time-out base, ms; unset counts as 10 s. */
  _rto?: number;
  /** Homeserver's clock minus the device's, ms. */
  _srvSkewMs?: number;
  _authLost?: boolean;

  /**
   * `auth` false sends no token, and a 401 is then no lost session. `moved`: bytes that the homeserver has to bring or to
   * copy before it answers. Raises `RequestError`.
   */
  _post(path: string, payload: object, auth?: boolean, cat?: TrafficCat, moved?: number): Promise<Fields>;
  _get(path: string, cat?: TrafficCat): Promise<Fields>;
  _headers(): Record<string, string>;
  _fx(cat?: TrafficCat): CountingFetch;
  _timedFetch(fx: CountingFetch, url: string, options: RequestInit, bytes?: number): Promise<Response>;
  _reqTimeoutMs(bytes?: number): number;
  _checkAuthLost(status: number, reply: Fields): void;
  _noteSrvDate(response: Response): void;
  _noteRtt(ms: number): void;
  /** Now by the homeserver's clock. */
  nowMs(): number;
  clockSkewMs(): number;
}
