/** The homeserver under test, in a thread of its own: only what it does itself is measured. */
import { createServer } from 'node:http';
import { join } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { endParts } from '@tarvesk/service';
import { listen } from '../../../../../tests/ports.ts';
import { createHandler } from '../../src/http/handler.ts';
import { homeserverAreas } from '../../src/runtime/areas.ts';
import type { Area } from '../../src/runtime/home.ts';
import { openHome } from '../../src/runtime/open-home.ts';
import { mergeConfig } from '../../src/runtime/settings.ts';
import { ANN, DOMAIN, fill, userAt } from './fill.ts';

export interface HomeOptions {
  readonly folder: string;
  /** With the servers that don't answer. */
  readonly resolver: Record<string, string>;
  readonly logins: number;
}

export interface OpenHome {
  readonly port: number;
  readonly routes: { readonly method: string; readonly path: string }[];
  readonly jobs: string[];
}

const { folder, resolver, logins } = workerData as HomeOptions;
const parts: Area[] = [];
const home = openHome(
  {
    cfg: mergeConfig({ domain: DOMAIN, storePath: join(folder, 'store.json'), resolver }),
    version: 'test',
    standalone: false,
    take: () => Promise.reject(new Error('no packets here')),
    now: Date.now,
    log: () => {},
    print: () => {},
  },
  parts,
);
parts.push(...homeserverAreas(home));
fill(home.store, Object.keys(resolver));
home.store.putToken('ann', ANN);
for (let n = 1; n <= logins; n++) home.store.putToken(`token${n}`, userAt(n));
const routes = parts.flatMap((part) => part.routes ?? []);
const jobs = parts.flatMap((part) => part.jobs ?? []);
const server = createServer(createHandler(home, routes));
server.on('upgrade', home.hub.handleUpgrade);

function busyMs(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}

let [longest, last, isWatching] = [0, 0, false];
/** Runs once in each turn of the event loop. */
function look(): void {
  const now = busyMs();
  longest = Math.max(longest, now - last);
  last = now;
  if (isWatching) setImmediate(look);
}

/** "watch", then "longest" for the longest turn since, or the name of a job; "close" ends it all. */
parentPort?.on('message', async (order: string) => {
  if (order === 'watch') {
    [longest, last, isWatching] = [0, busyMs(), true];
    setImmediate(look);
  } else if (order === 'longest') {
    isWatching = false;
    parentPort?.postMessage(longest);
    return;
  } else if (order === 'close') {
    server.close().closeAllConnections();
    await endParts(parts, () => {});
  } else await jobs.find(({ name }) => name === order)?.run();
  parentPort?.postMessage(0);
});
const open: OpenHome = {
  port: await listen(server),
  routes: routes.map(({ method, path }) => ({ method, path })),
  jobs: jobs.map(({ name }) => name),
};
parentPort?.postMessage(open);
