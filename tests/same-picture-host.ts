/**
 * Does to an app what phones do: calls the library at any moment, breaks lines or leaves them silent, has the storage fail or
 * hang, and puts the process to sleep.
 */
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { ClientDevice, DeviceOptions } from './client-device.ts';
import { seededRandom } from './random.ts';
import { unreliableNetwork } from './unreliable-network.ts';

const LONGEST_MS = 15_000;
const LONGEST_SLEEP_MS = 5000;

export async function phoneLife(t: TestContext, port: number, seed: number) {
  const random = seededRandom(seed);
  const way = await unreliableNetwork(t, port);
  const troubles = new Set<Promise<void>>();
  let write: () => unknown = () => undefined;

  const options: Pick<DeviceOptions, 'baseUrl' | 'beforeWrite' | 'beforeConnect'> = {
    baseUrl: way.baseUrl,
    beforeWrite: () => write(),
    async beforeConnect(client) {
      // The app calls these before it connects, while its user is still typing a PIN.
      client.pokeConnection();
      client.forceReconnect();
      await pause(random() * 3000);
    },
  };

  const storage = async (ms: number, fault: () => unknown): Promise<void> => {
    write = fault;
    await pause(ms);
    write = () => undefined;
  };
  const line = async (ms: number, fault: Parameters<typeof way.suffer>[0]): Promise<void> => {
    way.suffer(fault);
    await pause(ms);
    way.suffer('none');
  };

  const faults: readonly ((device: ClientDevice, ms: number) => unknown)[] = [
    ({ client }) => client.pokeConnection(),
    ({ client }) => client.forceReconnect(),
    (device) => device.connect(),
    async (device, ms) => {
      const { client } = device;
      client.disconnectRealtime();
      await pause(ms / 2);
      client.pokeConnection();
      await pause(ms / 2);
      // The app may have been closed while this slept.
      if (device.client === client) await device.connect();
    },
    (_, ms) => line(ms, 'stalls'),
    (_, ms) => line(ms, 'drops'),
    () => way.cut(),
    (_, ms) =>
      storage(ms, () => {
        throw new Error('the disk is full');
      }),
    (_, ms) => storage(ms, () => pause(ms)),
    // The process with all devices sleeps. The homeservers go on.
    (_, ms) =>
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, (ms * LONGEST_SLEEP_MS) / LONGEST_MS),
  ];

  return {
    options,
    /** Begins some random trouble and returns at once. The trouble ends by itself. */
    disturb(device: ClientDevice): void {
      const fault = faults[Math.floor(random() * faults.length)];
      const trouble = Promise.resolve(fault?.(device, random() * LONGEST_MS)).then(
        () => {},
        () => {},
      );
      troubles.add(trouble);
      void trouble.then(() => troubles.delete(trouble));
    },
    async calm(): Promise<void> {
      await Promise.all(troubles);
    },
  };
}
