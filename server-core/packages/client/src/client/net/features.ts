/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { outbox } from './outbox.ts';
import { requests } from './requests.ts';
import { serverClock } from './server-clock.ts';
import { timeouts } from './timeouts.ts';
import type { Net } from './types.ts';

function net(c: Client) {
  const asking = requests(c);
  const clock = serverClock(c);
  const net: Net = { ...asking.net, ...clock.net, ...outbox(c), ...timeouts(c) };
  return { ...asking, ...clock, net };
}

export const netFeatures = [net] as const;
