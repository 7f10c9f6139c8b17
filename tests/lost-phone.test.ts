/** A phone is lost with keys that the account's backup doesn't have yet, while nobody who could give them again is online. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { eventually } from './homeserver-process.ts';
import { homeserver } from './two-homeservers.ts';

const ALICE = 'alice:one.test';
const BOB = 'bob:one.test';

test('a new device opens what came under keys that only the lost one had', async (t) => {
  const { one } = await homeserver(t);
  const phone = await one.device(ALICE, 'phone');
  const bob = await one.device(BOB, 'b1');
  await phone.say(BOB, 'hi');
  await bob.say(ALICE, 'before');
  await eventually(async () => phone.texts().includes('before'), Boolean);
  await phone.client.epoch.backupNow();

  const wanted = ['before'];
  for (const topic of ['first', 'second']) {
    bob.client.epoch.rotate(true);
    // More than a new device is shown at once lies between the key and its last text.
    for (let n = 0; n < 40; n++) {
      wanted.push(`${topic} ${n}`);
      await bob.say(ALICE, `${topic} ${n}`);
    }
  }
  await eventually(
    async () => phone.texts().length,
    (count) => count === wanted.length,
  );
  bob.kill();
  phone.kill();

  const found = await one.device(ALICE, 'new', { isFirst: false });
  const { rows } = await found.client.getHistoryPage({ peer: BOB, limit: 200 });
  const texts = rows.flatMap((row) => (row.error ? [row.error] : row.kind === 'text' ? [row.text] : []));
  assert.deepEqual(texts, wanted);
  const shown = found.texts();
  assert.deepEqual(shown, wanted.slice(-shown.length));
  assert.ok(shown.length > 40, `${shown.length}`);
});
