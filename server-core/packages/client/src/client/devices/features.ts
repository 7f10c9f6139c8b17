/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { keyPinning } from './key-pinning.ts';
import { deviceLists } from './list.ts';
import { deviceManifest } from './manifest.ts';
import { publishing } from './publish.ts';
import { handshakeSenders } from './senders.ts';
import type { Devices } from './types.ts';

function devices(c: Client) {
  const pins = keyPinning(c);
  const lists = deviceLists(c);
  const manifest = deviceManifest(c);
  const publication = publishing(c);
  const devices: Devices = {
    ...pins.devices,
    ...lists.devices,
    ...manifest.devices,
    ...publication.devices,
    ...handshakeSenders(c),
  };
  return { ...pins, ...lists, ...manifest, ...publication, devices };
}

export const devicesFeatures = [devices] as const;
