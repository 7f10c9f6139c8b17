import assert from 'node:assert/strict';
import { execFileSync, execSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { makeRoom } from '../../src/rooms/index.ts';
import { Store } from '../../src/store/index.ts';

const ROOT = fileURLToPath(new URL('../../../../../', import.meta.url));
const GUIDE = join(ROOT, 'docs/operators.md');

test('the commands of the operators’ guide copy a store in use, and no device misses what follows a restore', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'backup-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const copy = join(folder, 'copy');
  mkdirSync(copy);
  const guide = readFileSync(GUIDE, 'utf8');
  const [, backup = ''] = /bin\/node <<'END'\n(.+?)\nEND\n/s.exec(guide) ?? [];
  const [restore = ''] = /^npm .+ after-restore .+$/m.exec(guide) ?? [];
  const add = (store: Store, msgId: string) =>
    store.appendHistory('ann:x', { envelope: { msgId, from: 'bob:x', to: 'ann:x' } });

  const live = new Store(join(folder, 'store.sqlite'));
  t.after(() => live.close());
  add(live, 'kept');
  live.pushEdit('ann:x', { msgId: 'kept' });
  live.appendChannelPost('room', { msgId: 'p1' });
  const group = live.createRoom(makeRoom({ type: 'group', creator: 'ann:x', domain: 'x', gk: true, now: 1 }));
  const input = backup.replace('/var/lib/tarvesk', folder);
  execFileSync(process.execPath, { cwd: copy, input, stdio: ['pipe', 'ignore', 'inherit'] });
  const seen = add(live, 'lost');
  live.saveRoom({ ...group, keyEpoch: 2 });

  const seenEdit = live.pushEdit('ann:x', { msgId: 'lost' });
  const seenPost = live.appendChannelPost('room', { msgId: 'p2' });

  const command = restore.replace('/opt/tarvesk', ROOT).replace('/var/lib/tarvesk', copy);
  execSync(command, { stdio: ['ignore', 'ignore', 'inherit'] });
  const restored = new Store(join(copy, 'store.sqlite'));
  t.after(() => restored.close());
  assert.equal(restored.historySince('ann:x', 0).length, 1);
  add(restored, 'new');
  assert.equal(restored.historySince('ann:x', seen.seq).length, 1);
  assert.ok(restored.pushEdit('ann:x', { msgId: 'new' }) > seenEdit);
  assert.ok(Number(restored.appendChannelPost('room', { msgId: 'p3' }).rseq) > Number(seenPost.rseq));
  // Under an epoch whose key devices hold already, a new key would never reach them.
  const { keyEpoch, keyStale } = restored.getRoom(group.id) ?? {};
  assert.deepEqual([Number(keyEpoch) > 2, keyStale], [true, true]);
});
