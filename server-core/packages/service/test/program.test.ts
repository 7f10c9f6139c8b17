import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { listen } from '../../../../tests/ports.ts';

const PROGRAM = new URL('program.ts', import.meta.url).pathname;
const run = (port = 0, ...options: string[]) =>
  spawn(process.execPath, [PROGRAM, ...options], { env: { ...process.env, PORT: String(port) } });

async function outcome(port: number, ...options: string[]) {
  const child = run(port, ...options);
  const closed = once(child, 'close');
  const [out, errors] = await Promise.all([text(child.stdout), text(child.stderr)]);
  const [code] = await closed;
  return { code, out, errors };
}

test('a program says what runs, serves, and ends its parts in reverse on a signal', async (t) => {
  const child = run();
  t.after(() => child.kill('SIGKILL'));
  const errors = text(child.stderr);
  const lines = createInterface(child.stdout)[Symbol.asyncIterator]();
  const { value: first = '' } = await lines.next();
  const [, port] = /^\[small\] порт: (\d+) · данные: нет$/.exec(first) ?? assert.fail(first);
  const reply = await fetch(`http://127.0.0.1:${port}/health`);
  assert.deepEqual(await reply.json(), { ok: true });

  child.kill('SIGTERM');
  const rest: string[] = [];
  for await (const line of lines) rest.push(line);
  assert.deepEqual(rest, ['asked', 'health stop', 'files stop', 'остановка: health close', 'files close']);
  if (child.exitCode === null) await once(child, 'exit');
  assert.equal(child.exitCode, 0);
  assert.equal(await errors, '');
});

test('a program whose log nobody reads any more goes on, and ends when asked', async (t) => {
  const child = run();
  t.after(() => child.kill('SIGKILL'));
  const [line] = await once(child.stdout, 'data');
  const port = /порт: (\d+)/.exec(String(line))?.[1];
  child.stdout.destroy();
  child.stderr.destroy();
  for (let n = 0; n < 3; n++) assert.ok((await fetch(`http://127.0.0.1:${port}/health`)).ok);
  child.kill('SIGTERM');
  assert.deepEqual(await once(child, 'exit'), [0, null]);
});

test('help, options that nobody knows, a full disk, a broken one, and a port that is taken', async (t) => {
  assert.deepEqual(await outcome(0, '--help'), {
    code: 0,
    out: 'Отвечает, что жива.\n  PORT   порт\n',
    errors: '',
  });

  const unknown = await outcome(0, '--prot', '1');
  assert.equal(unknown.code, 1);
  assert.match(unknown.errors, /^\[small\] ⚠ сервер не запущен: .*--prot.*--help/);

  for (const [disk, reason] of [
    ['full', /не запущен: на диске нет места/],
    ['broken', /не запущен: База данных не открывается: file is not a database/],
  ] as const) {
    process.env.DISK = disk;
    assert.match((await outcome(0)).errors, reason);
  }
  delete process.env.DISK;

  const other = createServer();
  t.after(() => other.close());
  const port = await listen(other);
  const taken = await outcome(port);
  assert.equal(taken.code, 1);
  assert.match(taken.errors, new RegExp(`не запущен: ни один порт не открылся .*${port}`));
});
