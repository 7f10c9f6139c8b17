import assert from 'node:assert/strict';
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import { type TestContext, test } from 'node:test';
import type { StatusSnapshot } from '../src/runner/snapshot.ts';
import { eachLine } from '../src/supervisor/output-lines.ts';
import { lookOf } from '../src/supervisor/status.ts';
import { createSupervisor, type Supervisor } from '../src/supervisor/supervisor.ts';

const STUB = new URL('./runner-stub.ts', import.meta.url);

const isAlive = ({ exitCode, signalCode }: ChildProcess) => exitCode === null && signalCode === null;

function supervise(t: TestContext, ...behaviours: string[]) {
  const started: ChildProcess[] = [];
  const lines: string[] = [];
  let heard = () => {};
  const supervisor: Supervisor = createSupervisor({
    log: (line) => lines.push(line),
    changed: () => heard(),
    fork() {
      assert.equal(started.filter(isAlive).length, 0, 'two homeservers on one data folder');
      const child = fork(STUB, [behaviours[started.length] ?? 'plain'], {
        stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      });
      started.push(child);
      return child;
    },
  });
  t.after(() => supervisor.quit());
  return {
    supervisor,
    started,
    lines,
    /** Resolves when a status is pushed for which it holds. */
    when: (holds: () => unknown) =>
      new Promise<void>((resolve) => {
        heard = () => {
          if (holds()) resolve();
        };
      }),
  };
}

for (const behaviour of ['plain', 'deaf', 'slow'])
  test(`one new process takes the place of a ${behaviour} one, however often it is asked for`, async (t) => {
    const { supervisor, started, when, lines } = supervise(t, behaviour);
    const serves = (count: number) => () =>
      started.length === count && supervisor.state.snapshot?.users === started.at(-1)?.pid;
    supervisor.startServer();
    await when(serves(1));
    supervisor.restartServer();
    supervisor.restartServer();
    assert.partialDeepStrictEqual(supervisor.state, { alive: true, snapshot: null });
    await when(serves(2));
    // A slow one has said that it ends, and is left to finish.
    assert.equal(started[0]?.signalCode, behaviour === 'deaf' ? 'SIGKILL' : null);
    assert.ok(lines.includes('Привет'));
    await supervisor.quit();
    supervisor.restartServer();
    assert.equal(started.length, 2);
    assert.equal(started.filter(isAlive).length, 0);
  });

test('an unexpected end tells its cause, and whoever has served is started again, ever later', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { supervisor, started, when } = supervise(t, 'fails', 'plain', 'fails');
  supervisor.startServer();
  await when(() => supervisor.state.error);
  t.mock.timers.tick(3_600_000);
  assert.equal(started.length, 1);

  supervisor.startServer();
  await when(() => supervisor.state.snapshot);
  started[1]?.kill('SIGKILL');
  // What ended it, such as a lack of memory, may still be there at the next start.
  for (const [pauseMs, cause] of [
    [5000, 'сигнал SIGKILL'],
    [10_000, 'код 3'],
  ] as const) {
    await when(() => supervisor.state.error);
    assert.equal(supervisor.state.error, `процесс завершился (${cause})`);
    const count: number = started.length;
    t.mock.timers.tick(pauseMs - 1);
    assert.equal(started.length, count);
    t.mock.timers.tick(1);
    assert.equal(started.length, count + 1);
  }
  await when(() => supervisor.state.snapshot);

  supervisor.restartServer();
  await once(started[3] as ChildProcess, 'exit');
  t.mock.timers.tick(300);
  await when(() => supervisor.state.snapshot);
  started[4]?.kill('SIGKILL');
  await when(() => supervisor.state.error);
  t.mock.timers.tick(5000);
  assert.equal(started.length, 6, 'somebody has seen to it');
});

test('a silent server is not shown as online, and ended when it stays so', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const { supervisor, started, when } = supervise(t);
  supervisor.startServer();
  await when(() => supervisor.state.snapshot);
  t.mock.timers.tick(9000);
  assert.equal(supervisor.state.error, null);
  t.mock.timers.tick(1000);
  assert.equal(supervisor.state.error, 'сервер не отвечает');
  t.mock.timers.tick(290_000);
  await when(() => started[0]?.signalCode === 'SIGKILL');
});

test('only a server that takes messages is shown as online', () => {
  const snapshot = { problem: null } as StatusSnapshot;
  const full = { ...snapshot, problem: 'на диске осталось 2 МБ' };
  for (const [state, look] of [
    [{ alive: false, error: null, snapshot: null }, 'stopped'],
    [{ alive: true, error: null, snapshot: null }, 'starting'],
    [{ alive: true, error: null, snapshot }, 'online'],
    [{ alive: true, error: null, snapshot: full }, 'error'],
    [{ alive: true, error: 'сервер не отвечает', snapshot }, 'error'],
  ] as const)
    assert.equal(lookOf(state), look);
});

test('output is cut into lines, not into letters', async () => {
  const output = new PassThrough();
  const lines: string[] = [];
  eachLine(output, (line) => lines.push(line));
  const bytes = Buffer.from(`да\r\n\n  два  \n${'x'.repeat(9000)}`);
  for (const at of bytes.keys()) output.write(bytes.subarray(at, at + 1));
  output.end();
  await new Promise((resolve) => output.once('end', resolve));
  await new Promise(setImmediate);
  assert.deepEqual(lines, ['да', '  два', 'x'.repeat(4000)]);
});
