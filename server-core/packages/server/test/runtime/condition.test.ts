import assert from 'node:assert/strict';
import { X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ensureOwnCert } from '@tarvesk/platform/tls-cert';
import { quietLog } from '@tarvesk/service';
import { createCondition } from '../../src/runtime/condition.ts';

test('a database that can no longer be written is told once, and shown until it can', async () => {
  const lines: string[] = [];
  let failure: Error | null = null;
  const _meta = () => {
    if (failure) throw failure;
    return null;
  };
  const condition = createCondition({
    folder: tmpdir(),
    store: { path: 'x', _meta } as never,
    tlsCert: undefined,
    now: Date.now,
    log: (line) => lines.push(line),
  });
  await condition.check();
  assert.equal(condition.problem(), null);
  failure = new Error('disk full');
  for (let n = 0; n < 3; n++) await condition.check();
  assert.match(condition.problem() ?? '', /disk full/);
  assert.equal(lines.length, 1);
  failure = null;
  await condition.check();
  assert.equal(condition.problem(), null);
});

test('an operator hears of the certificate that is served, not of its successor in the file', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'condition-'));
  t.after(() => rmSync(folder, { recursive: true }));
  ensureOwnCert(folder);
  const tlsCert = join(folder, 'cert.pem');
  const lines: string[] = [];
  const endsAt = Date.parse(new X509Certificate(readFileSync(tlsCert)).validTo);
  const clock = { now: endsAt - 15 * 86_400_000 };
  const condition = createCondition({
    folder,
    store: { path: '' } as never,
    tlsCert,
    now: () => clock.now,
    log: (line) => lines.push(line),
  });
  await condition.check();
  writeFileSync(tlsCert, 'renewed');
  clock.now += 5 * 86_400_000;
  await condition.check();
  assert.equal(lines.length, 1);
  assert.match(lines[0] ?? '', /истекает через 10 дн.; новый действует после перезапуска/);
});

test('the log says the same thing once in ten minutes, and then how often it was', () => {
  const lines: string[] = [];
  let now = 0;
  const log = quietLog(
    (line) => lines.push(line),
    () => now,
  );
  for (let n = 0; n < 100; n++) log('full');
  log('other');
  log('x'.repeat(10_000_000));
  now = 600_000;
  log('full');
  assert.deepEqual(lines, ['full', 'other', `${'x'.repeat(1000)}…`, 'full (и ещё 99 раз)']);
});
