import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { Store } from '../../src/store/index.ts';

const GUIDE = new URL('../../../../../docs/operators.md', import.meta.url);

test('the commands of the operators’ guide copy a store in use, and no device misses what follows a restore', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'backup-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const copy = join(folder, 'copy');
  mkdirSync(copy);
  const programs = readFileSync(GUIDE, 'utf8').matchAll(/<<'END'\n(.+?)\nEND\n/gs);
  const [backup, restore] = [...programs].map(([, program = '']) => () => {
    const input = program.replace('/var/lib/tarvesk', folder);
    execFileSync(process.execPath, { cwd: copy, input, stdio: ['pipe', 'ignore', 'inherit'] });
  });
  const add = (store: Store, msgId: string) =>
    store.appendHistory('ann:x', { envelope: { msgId, from: 'bob:x', to: 'ann:x' } });

  const live = new Store(join(folder, 'store.sqlite'));
  t.after(() => live.close());
  add(live, 'kept');
  backup?.();
  const seen = add(live, 'lost');

  restore?.();
  const restored = new Store(join(copy, 'store.sqlite'));
  t.after(() => restored.close());
  assert.equal(restored.historySince('ann:x', 0).length, 1);
  add(restored, 'new');
  assert.equal(restored.historySince('ann:x', seen.seq).length, 1);
});
