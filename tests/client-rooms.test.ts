/** Groups and channels of the client library, between people of two homeservers. */
import assert from 'node:assert/strict';
import { describe, type TestContext, test } from 'node:test';
import { decryptBlob } from '@tarvesk/crypto';
import { hexToBytes } from '@tarvesk/crypto/bytes';
import type { ClientDevice } from './client-device.ts';
import { eventually, type Json } from './homeserver-process.ts';
import { homeservers } from './two-homeservers.ts';

async function people(t: TestContext) {
  const { one, two } = await homeservers(t);
  const [owner, ann, bob] = await Promise.all([
    one.device('owner:one.test', 'phone'),
    one.device('ann:one.test', 'phone'),
    two.device('bob:two.test', 'phone'),
  ]);
  return { one, two, owner, ann, bob };
}

/** What a participant reads of the journal: "?" for posts whose key or author is not known to the device. */
async function reads({ client }: ClientDevice, roomId: string): Promise<string[]> {
  await client.ensureChannelKeys(roomId);
  const query = new URLSearchParams({ roomId, r: '1' });
  const page = await client._get(`/_tarvesk/client/v1/rooms/channel/history?${query}`);
  const texts: string[] = [];
  for (const { epoch, ct, nonce, from } of page.posts as Json[]) {
    const key = client.rooms.keys.get(roomId, Number(epoch));
    const sealed = [hexToBytes(String(nonce)), hexToBytes(String(ct))] as const;
    const object = key && JSON.parse(Buffer.from(decryptBlob(hexToBytes(key), ...sealed)).toString());
    const isSigned = key && (await client._gkVerify(roomId, Number(epoch), object, String(from)));
    texts.push(isSigned ? object.body : '?');
  }
  return texts;
}

const readsAll = (person: ClientDevice, roomId: string, texts: readonly string[]) =>
  eventually(
    () => reads(person, roomId),
    (read) => texts.every((text) => read.includes(text)),
  );

/** As hosts do it: the same message again until the room has taken it. */
const say = ({ client }: ClientDevice, roomId: string, text: string) =>
  eventually(
    () => client.sendRoomWithId(roomId, `id ${text}`, text).catch(() => null),
    (result) => result,
  );

describe('rooms of two homeservers', { concurrency: true }, () => {
  test('a group shares one key, and who has left opens nothing that is written later', async (t) => {
    const { two, owner, ann, bob } = await people(t);
    const { id } = await owner.client.createGroup('Трое', { gk: true });
    for (const { userId } of [ann, bob]) {
      assert.equal((await owner.client.invite(id, userId))._keysGranted, 1, userId);
    }
    const sent = await bob.client.sendToRoom(id, 'привет', null, { mentions: [ann.userId], silent: true });
    assert.partialDeepStrictEqual(sent, {
      roomId: id,
      recipients: 2,
      delivered: true,
      queued: false,
      gk: true,
    });
    for (const person of [owner, ann, bob]) await readsAll(person, id, ['привет']);

    // Ann leaves: the two others write at once, and one of them opens the new epoch.
    await ann.client.leave(id);
    await Promise.all([say(owner, id, 'раз'), say(bob, id, 'два')]);
    for (const person of [owner, bob]) await readsAll(person, id, ['раз', 'два']);
    assert.deepEqual(Object.keys(ann.client.rooms.keys.of(id)), ['1']);

    // A later device of the same account finds all keys on the homeserver.
    const laptop = await two.device(bob.userId, 'laptop', { isFirst: false });
    await readsAll(laptop, id, ['привет', 'раз', 'два']);

    await owner.client.kickMember(id, bob.userId);
    await say(owner, id, 'один');
    const { epoch: last } = await owner.client._gkKeyFor(await owner.client.getRoom(id));
    for (const { client } of [ann, bob, laptop]) assert.equal(client.rooms.keys.get(id, last), null);
  });
});
