/** The homeserver under test, in a thread of its own: only what it does itself is measured. */
import { parentPort, workerData } from 'node:worker_threads';
import { openWholeHome } from '../whole-home.ts';
import { ANN, DOMAIN, fill, userAt } from './fill.ts';

export interface HomeOptions {
  /** With the servers that don't answer. */
  readonly resolver: Record<string, string>;
  readonly logins: number;
}

export interface OpenHome {
  readonly port: number;
  readonly routes: { readonly method: string; readonly path: string }[];
  readonly jobs: string[];
}

const { resolver, logins } = workerData as HomeOptions;
const { home, routes, jobs, port, close } = await openWholeHome({ domain: DOMAIN, resolver });
fill(home.store, Object.keys(resolver));
home.store.putToken('ann', ANN);
for (let n = 1; n <= logins; n++) home.store.putToken(`token${n}`, userAt(n));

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
  } else if (order === 'close') await close();
  else await jobs.find(({ name }) => name === order)?.run();
  parentPort?.postMessage(0);
});
const open: OpenHome = {
  port,
  routes: routes.map(({ method, path }) => ({ method, path })),
  jobs: jobs.map(({ name }) => name),
};
parentPort?.postMessage(open);
