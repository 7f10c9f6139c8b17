import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { test } from 'node:test';
import { memory } from '@tarvesk/basics/memory';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import { signText } from '@tarvesk/network';
import { WebSocket } from 'ws';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { WorkerConnection } from '../../src/drive/workers/connection.ts';
import { idOf, put, startHubNode, until } from './hub-node.ts';

test('a drive is known by its signature, and says what it has', async (t) => {
  const node = await startHubNode(t);
  const worker = await node.worker({
    capacityGB: 1.5,
    tarveskId: 'Alice:x.org\n[drive] forged',
    hello: { bytesStored: '7' },
  });
  const welcome = await worker.next('welcome');
  assert.deepEqual([welcome.name, welcome.version], ['tarvesk-node', '1.0.0']);
  const [own] = node.hub.ownDrives();
  assert.deepEqual([own?.cap, own?.used, own?.addr], [1_610_612_736, 0, '127.0.0.0']);
  assert.ok(node.logs.every((line) => !line.includes('\n')));

  worker.send({ t: 'maint', until: Date.now() + 48 * 3_600_000 });
  const { until: end } = await worker.next('maint-ok');
  assert.ok(Math.abs(Number(end) - Date.now() - 24 * 3_600_000) < 10_000);

  const bytes = randomBytes(100);
  await put(node.url, bytes, '');
  const audit = await node.hub.audit(idOf(bytes), 10, 20);
  assert.deepEqual(audit, { driveId: worker.driveId, hash: idOf(bytes.subarray(10, 30)) });
});

test('who has no key of the drive is sent away, and who says nothing is cut off', async (t) => {
  const node = await startHubNode(t, { timing: { STALE_MS: 1500, HEARTBEAT_MS: 50 } });
  const socket = () => new WebSocket(`${node.url.replace('http', 'ws')}/drive/v1`);
  const closed = (one: WebSocket) => new Promise((resolve) => one.once('close', resolve));
  const forger = socket();
  const said: string[] = [];
  forger.on('message', (data) => said.push(String(data)));
  forger.once('open', () => {
    const hello = { t: 'hello', driveId: 'ab'.repeat(32), sig: 'cd'.repeat(64) };
    forger.send(JSON.stringify(hello));
  });
  await closed(forger);
  assert.deepEqual(said, ['{"t":"bye","reason":"bad-sig"}']);
  await closed(socket());
  // Answering pings is enough to stay.
  const quiet = await node.worker({ reportMs: 3_600_000 });
  await new Promise((resolve) => setTimeout(resolve, 2000));
  assert.deepEqual(
    node.hub.ownDrives().map(({ driveId }) => driveId),
    [quiet.driveId],
  );
});

test('a second socket of a drive takes over, and nobody answers for another', async (t) => {
  const dir = emptyFolder(t);
  const node = await startHubNode(t, { hasBackstop: false, timing: { HAVE_TIMEOUT: 300 } });
  const first = await node.worker({ dir });
  const second = await node.worker({ dir });
  await first.stop();
  assert.deepEqual(
    node.hub.ownDrives().map(({ driveId }) => driveId),
    [second.driveId],
  );

  await second.stop();
  await until(() => node.hub.ownDrives().length === 0);
  await node.worker({ tamper: () => undefined });
  const liar = new WebSocket(`${node.url.replace('http', 'ws')}/drive/v1`);
  await new Promise((resolve) => liar.once('open', resolve));
  const asked = node.hub.have(idOf(randomBytes(1)));
  for (let rid = 0; rid < 50; rid++) liar.send(JSON.stringify({ t: 'have-res', rid, has: true }));
  await assert.rejects(asked, { message: 'no-answer' });
  liar.terminate();
});

test('a socket speaks for one drive, however many it has keys for', async (t) => {
  const node = await startHubNode(t);
  const socket = new WebSocket(`${node.url.replace('http', 'ws')}/drive/v1`);
  await once(socket, 'open');
  for (let n = 0; n < 3; n++) {
    const { privateKey, publicKey } = ed25519Pair();
    const driveId = bytesToHex(publicKey);
    const sig = signText(privateKey, `1|${driveId}||1`);
    socket.send(JSON.stringify({ t: 'hello', proto: '1', driveId, tarveskId: '', capacityGB: 1, sig }));
  }
  await once(socket, 'close');
  assert.equal((await node.hub.health()).drives.length, 1);
});

test('puts of one chunk at the same time are all confirmed', async (t) => {
  const node = await startHubNode(t, { hasBackstop: false });
  await node.worker();
  const bytes = randomBytes(1000);
  const results = await Promise.all(Array.from({ length: 5 }, () => put(node.url, bytes, '')));
  assert.ok(results.every(({ body }) => body.placed === 1));
});

test('a drive that asks on and reads no answer is cut off before the answers fill the memory', () => {
  let isOpen = true;
  const taken: (() => void)[] = [];
  const socket = {
    readyState: WebSocket.OPEN,
    once: () => {},
    send: (_: string, done: () => void) => void taken.push(done),
    terminate: () => {
      isOpen = false;
    },
  };
  const drive = new WorkerConnection(
    socket as unknown as WebSocket,
    { address: '', admit() {}, turnAway() {} },
    '',
  );
  memory.room = 100_000;
  for (let n = 0; n < 1000; n++) {
    drive.send({ t: 'maint-ok' });
    taken.pop()?.();
  }
  assert.equal(isOpen, true);
  for (let n = 0; n < 1000 && isOpen; n++) drive.send({ t: 'maint-ok' });
  assert.equal(isOpen, false);
});
