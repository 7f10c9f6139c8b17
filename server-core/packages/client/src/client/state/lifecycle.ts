/** Makes the first identity of a client object, saves and takes over states, and passes lines on to the host's diagnostics. */
import { createIdentity, publishPreKeys } from '@tarvesk/crypto';
import { attempt } from '../../util/attempt.ts';
import { PREKEYS } from '../devices/publish.ts';
import type { Client } from '../types/client.ts';
import { adoptSessionsFrom, serializeState } from './codec.ts';
import type { StateMembers } from './types.ts';

type LifecycleApi = Pick<StateMembers, 'init' | 'serializeState' | 'adoptSessionsFrom' | '_log'>;

export const lifecycle = (c: Client): LifecycleApi => ({
  async init() {
    c.identity = await createIdentity(c.name, c.userId);
    c.preKeys = await publishPreKeys(c.identity, PREKEYS);
    return c;
  },

  serializeState: () => serializeState(c),
  adoptSessionsFrom: (state) => adoptSessionsFrom(c, state),

  _log(line) {
    void attempt(() => c.onLog?.(line));
  },
});
