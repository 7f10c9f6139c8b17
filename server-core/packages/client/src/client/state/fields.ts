/** What a new client object starts with. */
import { TrafficMeter } from '../../traffic/meter.ts';
import type { UnsavedFields } from '../types/fields.ts';
import type { ClientOptions } from '../types/host.ts';

export const unsavedFields = (options: ClientOptions): UnsavedFields => ({
  clusterNodes: [],
  _nodeFails: 0,
  traffic: new TrafficMeter(),
  _fxCache: new Map(),
  deviceId: options.deviceId ?? null,
  identity: null,
  preKeys: null,
  deviceIdentity: null,
  devicePreKeys: null,
  _akOk: new Map(),
  seen: [],
  _seenSet: new Set(),
  persistHook: null,
  _pend: null,
  _commitT: null,
  _committing: false,
  _lastCommitAt: 0,
  commitDelayMs: 200,
  commitMinIntervalMs: 2000,
  ek: { mine: [], peers: {}, sharedTo: {}, pending: [], v2At: Date.now() },
  _ekNow: () => Date.now(),
  _purgeScan: new Set(),
});
