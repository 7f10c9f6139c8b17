/** How long a text between two people takes while somebody else keeps the homeserver busy. */
import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import type { Store } from '@tarvesk/server';
import { WebSocket } from 'ws';
import { type BenchRow, beside } from '../row.ts';
import { HttpLine } from './http-line.ts';
import type { Deed } from './neighbours-worker.ts';
import { openSockets } from './open-sockets.ts';
import { addUsers, DOMAIN, ROOM, startHomeserver, temporaryFolder, type User, withStore } from './process.ts';

/**
 * Times small texts from one user to another, first on a quiet homeserver and then while a worker
 * thread runs each load in turn as a third user. The store is filled before the server starts, and
 * the large inbox is posted through the running server. All loads are compared with the one calm
 * value, so that has to be taken before the first worker starts. Each worker is terminated before
 * the next begins, so loads from two workers don't mix.
 */
const READERS = 4000;
const TEXTS = 50;
const EVERY_MS = 100;
const SEND = '/_tarvesk/client/v1/send';

const DEEDS: readonly Deed['name'][] = [
  'reads a long inbox 64 times at once',
  'reads 500 rooms 64 times at once',
  'sends tiny frames on five sockets',
  'reacts to posts in a channel of 4,000 readers',
  'sends tiny frames into a call',
];

function fill(store: Store): User[] {
  const users = addUsers(store, READERS);
  const ids = users.map(({ userId }) => userId);
  // The places matter: `run` takes the same first and third users as `ann`, who sends the texts,
  // and `busy`, in whose name the loads run.
  const [owner = '', , busy = ''] = ids;
  const room = { gk: true, keyEpoch: 1, createdAt: 1, creator: owner, owner, admins: [owner] };
  store._tx(() => {
    store.createRoom({ ...room, id: ROOM, type: 'channel', name: 'c', members: [owner], subscribers: ids });
    // The worker reacts to `old-0` up to `old-99`, so these ids and their number must match there.
    for (let n = 0; n < 100; n++)
      store.appendChannelPost(ROOM, { msgId: `old-${n}`, from: owner, epoch: 1, ct: 'c', nonce: 'n' });
    for (let n = 0; n < 500; n++) {
      // The busy user is a member of each group. The names alone come to 500,000 characters.
      const own = { id: `!${n}:${DOMAIN}`, members: [owner, busy], subscribers: [] };
      store.createRoom({ ...room, ...own, type: 'group', name: 'n'.repeat(1000) });
    }
  });
  return users;
}

export async function run(): Promise<BenchRow[]> {
  const folder = temporaryFolder();
  const [ann, ben, busy, ...readers] = withStore(folder, fill);
  if (!ann || !ben || !busy) throw new Error('no users');
  const { port } = await startHomeserver(folder);
  const own = await HttpLine.open(port, busy.token);
  // Gives the busy user an inbox of about 40 MB for the load that reads it from the start. The
  // posts go one by one, as an `HttpLine` can wait for only one answer.
  for (let n = 0; n < 40; n++)
    await own.post(SEND, JSON.stringify({ to: busy.userId, msgId: `own${n}`, ct: 'c'.repeat(1e6) }));

  const line = await HttpLine.open(port, ann.token);
  const phone = new WebSocket(`ws://127.0.0.1:${port}/_tarvesk/ws?token=${ben.token}&device=phone&ack=1`);
  await once(phone, 'open');
  // The remaining 3,997 users, all subscribers of the channel, stay connected during every
  // measurement, the calm one too.
  const others = await openSockets(
    port,
    readers.map(({ token }) => `/_tarvesk/ws?token=${token}&device=r`),
  );

  // Counts on across all calls of `text`, so a late frame with `text1` can't pass for `text10`.
  let sent = 0;
  /** Sends several texts, and returns the longest time that one of them took. */
  async function text(): Promise<number> {
    let longest = 0;
    for (let n = 0; n < TEXTS; n++, await pause(EVERY_MS)) {
      const msgId = `text${sent++}`;
      const began = performance.now();
      // Listens before the post goes out, because the frame may arrive before the HTTP answer
      // does.
      const arrived = new Promise<void>((done) => {
        phone.on('message', function take(data: Buffer) {
          if (!String(data).includes(msgId)) return;
          phone.off('message', take);
          done();
        });
      });
      await Promise.all([line.post(SEND, JSON.stringify({ to: ben?.userId, msgId, ct: 'c' })), arrived]);
      longest = Math.max(longest, performance.now() - began);
    }
    return longest;
  }

  const calm = await text();
  const rows: BenchRow[] = [];
  for (const name of DEEDS) {
    const worker = new Worker(new URL('neighbours-worker.ts', import.meta.url), {
      workerData: { name, port, user: busy } satisfies Deed,
    });
    // The worker reports just before its load starts, so the first texts may still meet a quiet
    // server.
    await once(worker, 'message');
    rows.push(
      beside(`another's text while somebody ${name}, longest`, 'ms', await text(), calm, 'value < 200 ms'),
    );
    await worker.terminate();
  }
  phone.terminate();
  for (const open of [own, line, others]) open.close();
  return rows;
}
