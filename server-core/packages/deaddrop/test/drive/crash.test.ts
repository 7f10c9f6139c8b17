import assert from 'node:assert/strict';
import { type ChildProcess, fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { inParallel } from '@tarvesk/basics';
import { freePort } from '../../../../../tests/ports.ts';
import { ask, idOf, put } from './hub-node.ts';

const KILLS = 3;
const OWNER = 'alice:x.org';

test('a node killed among puts has every chunk that it confirmed, and knows whose it is', async (t) => {
  const dataDir = mkdtempSync(join(tmpdir(), 'drive-crash-'));
  const port = await freePort();
  const url = `http://127.0.0.1:${port}`;
  const options = JSON.stringify({
    dataDir,
    port,
    host: '127.0.0.1',
    publicUrl: url,
    drive: true,
    gossip: false,
  });
  let node: ChildProcess | undefined;
  const start = async () => {
    const env = { ...process.env, DD_BOOT: '0', DD_DRIVE_ECON_URL: 'off' };
    node = fork(new URL('../node-process.ts', import.meta.url), [options], {
      env,
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    await once(node, 'message');
  };
  const kill = async () => {
    if (!node?.kill('SIGKILL')) return;
    await once(node, 'exit');
  };
  t.after(async () => {
    await kill();
    rmSync(dataDir, { recursive: true, force: true });
  });

  const confirmed: Buffer[] = [];
  await start();
  for (let turn = 1; turn <= KILLS; turn++) {
    const chunks = Array.from({ length: 400 }, () => randomBytes(3000));
    await inParallel(chunks, 16, async (bytes) => {
      const answer = await put(url, bytes, OWNER).catch(() => undefined);
      if (answer?.body.ok === true) confirmed.push(bytes);
      if (confirmed.length === turn * 100) await kill();
    });
    await start();
  }
  assert.ok(confirmed.length >= KILLS * 100);
  const usage = await ask(url, 'usage', { headers: { 'x-drive-owner': OWNER } });
  assert.ok(Number(usage.body.bytes) >= confirmed.length * 3000);
  await inParallel(confirmed, 16, async (bytes) => {
    const reply = await fetch(`${url}/drive/get/${idOf(bytes)}`);
    assert.deepEqual(Buffer.from(await reply.arrayBuffer()), bytes);
  });
  const { body } = await ask(url, 'health');
  const { total, lost } = body.chunks as { total: number; lost: number };
  assert.deepEqual([total >= confirmed.length, lost], [true, 0]);
});
