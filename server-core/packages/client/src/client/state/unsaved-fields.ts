/** The first values of fields that are not saved. */
import { TrafficMeter } from '../../traffic/meter.ts';
import type { UnsavedFields } from '../types/fields.ts';
import type { ClientOptions } from '../types/host.ts';

export const unsavedFields = (options: ClientOptions): UnsavedFields => ({
  clusterNodes: [],
  traffic: new TrafficMeter(),
  deviceId: options.deviceId ?? null,
  contacts: new Map(),
  identity: null,
  preKeys: null,
  deviceIdentity: null,
  devicePreKeys: null,
  heardAt: 0,
  persistHook: null,
  relayPsk: options.relayPsk,
  coverName: options.coverName,
  commitDelayMs: 200,
  commitMinIntervalMs: 2000,
  ek: { mine: [], peers: {}, sharedTo: {}, v2At: Date.now() },
});
