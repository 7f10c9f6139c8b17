/*
 * Has five owners prove a signed request, reopens the same folder, moves the clock past a day and
 * lets one more owner ask. The table on disk must then hold a single record.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { DAY_MS } from '@tarvesk/basics';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import { DRIVE_TARGET, signRequest } from '@tarvesk/network';
import { Database } from '@tarvesk/platform';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { createOwnerProof } from '../../src/drive/owners/owner-proof.ts';

test('of made-up owners nothing stays on the disk after a day', async (t) => {
  const stateDir = emptyFolder(t);
  const clock = { now: Date.now() };
  const { privateKey, publicKey } = ed25519Pair();
  // Both instances share the folder and the movable clock. Any logged message fails the test.
  const open = () =>
    createOwnerProof({
      ...{ stateDir, now: () => clock.now, log: assert.fail },
      ...{ isOwner: () => true, serverKey: () => undefined },
    });
  async function ask(proof: ReturnType<typeof open>, owner: string): Promise<number> {
    const [path, body] = ['/drive/delete', { owner, ids: [] }];
    // Signs with the test's clock, so the last request is as fresh as the first.
    const signer = { origin: 'a.org', audience: DRIVE_TARGET, privateKey, now: clock.now };
    const signed = { ...body, _fsig: signRequest({ path, body }, signer) };
    return (await proof.provenNames(owner, path, signed, bytesToHex(publicKey))).length;
  }

  const first = open();
  for (let n = 0; n < 5; n++) assert.equal(await ask(first, `${n}:a.org`), 1);
  await first.close();
  const second = open();
  // Moved only after the second opening, so clearing old records just while opening would not be
  // enough.
  clock.now += DAY_MS + 1;
  assert.equal(await ask(second, 'last:a.org'), 1);
  await second.close();
  const database = new Database(join(stateDir, 'drive-requests.db'));
  t.after(() => database.close());
  // Only the last owner's record may remain.
  assert.equal(database.prepare('SELECT count(*) AS n FROM records').get()?.n, 1);
});
