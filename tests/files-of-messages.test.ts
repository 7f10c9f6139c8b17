/** A file reaches its readers' homeservers before they open it, and is deleted there with its message or chat. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { randomBytes } from '@tarvesk/crypto';
import type { ClientDevice } from './client-device.ts';
import { eventually } from './homeserver-process.ts';
import { people } from './two-homeservers.ts';

const PHOTO = { mime: 'image/jpeg', thumbBytes: randomBytes(100) };

const received = async ({ events }: ClientDevice, mediaId: string) => {
  const found = await eventually(
    async () => events.find((event) => event.kind === 'attachment' && event.attachment.mediaId === mediaId),
    (event) => event,
  );
  assert.ok(found?.kind === 'attachment');
  return found.attachment;
};

test('files outlive the homeserver of their author, and go with their message or chat on both sides', async (t) => {
  const { one, two, ann, bob, owner } = await people(t);
  const { id: group } = await bob.client.createGroup('group', { gk: true });
  await bob.client.invite(group, ann.userId);
  const photo = randomBytes(50_000);
  const sent = [
    await ann.client.sendAttachment(bob.userId, photo, PHOTO),
    await eventually(
      () => ann.client.sendRoomAttachment(group, photo, PHOTO).catch(() => null),
      (result) => result,
    ),
  ].map((result) => ({ mediaId: String(result?.mediaId), msgId: String(result?.msgId) }));

  const atBob = await Promise.all(sent.map(({ mediaId }) => received(bob, mediaId)));
  const previews = atBob.map((att) => ({ ...att, ...Object(att.thumb) }));
  const isHeld = async (held: boolean, files = [...atBob, ...previews]) => {
    const present = () => Promise.all(files.map(async (file) => (await bob.client.mediaHead(file)).present));
    await eventually(present, (each) => each.every((one) => one === held));
  };
  await isHeld(true);
  await one.kill();
  for (const file of atBob) assert.deepEqual(await bob.client.fetchAttachment(file), photo);
  await one.restart();

  for (const chat of [bob.userId, owner.userId, group]) {
    const options = { ...PHOTO, msgId: `taken back from ${chat}` };
    const place = await ann.client.mediaGroupFor(chat);
    const message = place && { ...place, msgId: options.msgId };
    const { mediaId } = await ann.client.uploadBlob(photo, PHOTO.mime, message);
    await ann.client.deleteMessage(options.msgId, chat).catch(() => {});
    assert.equal(await ann.client.mediaExists({ mediaId, key: '', nonce: '' }), false, chat);
    await assert.rejects(ann.client.sendAttachment(chat, photo, options), { code: 'removed' });
  }

  // When members clear a group on their own devices, the files stay for the others.
  for (const { client } of [ann, bob, owner]) await client.wipeConversation(group);
  await isHeld(true);

  const [direct, post] = sent;
  await ann.client.deleteMessage(String(direct?.msgId), bob.userId);
  // The group's owner deletes a message whose author has another homeserver.
  await bob.client.deleteMessage(String(post?.msgId), group);
  await isHeld(false);
  for (const { mediaId } of sent) {
    const file = { mediaId, key: '', nonce: '' };
    await eventually(
      () => ann.client.mediaExists(file),
      (has) => has === false,
    );
  }

  await bob.client.setSectionsOn(group, true);
  const sec = String((await bob.client.secCreate(group, { name: 'section' })).id);
  const { mediaId = '', msgId = '' } = await ann.client.sendRoomAttachment(group, photo, { ...PHOTO, sec });
  await received(bob, mediaId);
  await bob.client.setRoomSettings(group, { comments: true });
  const thumb = await ann.client.uploadBlob(photo, PHOTO.mime);
  await ann.client.postCommentAttachment(group, msgId, photo, { thumb, sec });
  await bob.client.secDelete(group, sec);
  for (const id of [mediaId, thumb.mediaId]) {
    await eventually(
      () => ann.client.mediaExists({ mediaId: id, key: '', nonce: '' }),
      (has) => has === false,
    );
  }

  // When the owner deletes this message, Ann's homeserver has no member of the group any more.
  const last = await bob.client.sendRoomAttachment(group, photo, PHOTO);
  const atAnn = await received(ann, String(last.mediaId));
  const isAtAnn = async () => (await ann.client.mediaHead(atAnn)).present;
  await eventually(isAtAnn, (has) => has);
  await ann.client.leave(group);
  await bob.client.deleteMessage(String(last.msgId), group);
  await eventually(isAtAnn, (has) => !has);

  // One copy on Bob's homeserver serves two chats.
  const both = await ann.client.uploadBlob(photo, PHOTO.mime);
  const carl = await two.device('carl:two.test', 'phone');
  for (const { userId } of [bob, carl]) await ann.client.sendUploadedAttachment(userId, both, photo.length);
  const shared = await received(carl, both.mediaId);
  await eventually(
    () => ann.client.pushStatus(both.mediaId),
    ({ done }) => done,
  );
  assert.equal((await carl.client.mediaKeep([both.mediaId])).kept, 1);
  await bob.client.wipeConversation(ann.userId);
  assert.equal((await carl.client.mediaHead(shared)).present, true);

  const blob = await ann.client.uploadBlob(photo, PHOTO.mime);
  for (const { userId } of [bob, owner]) await ann.client.sendUploadedAttachment(userId, blob, photo.length);
  const film = await received(bob, blob.mediaId);
  await isHeld(true, [film]);
  await bob.client.wipeConversation(ann.userId);
  // Apps also ask to delete the file itself, since older versions named no message.
  await ann.client.deleteMedia(blob.mediaId);
  await isHeld(false, [film]);
  assert.deepEqual(await owner.client.fetchAttachment(await received(owner, blob.mediaId)), photo);
  await owner.client.wipeConversation(ann.userId);
  assert.equal(await ann.client.mediaExists({ ...film, _origin: undefined }), false);
  const again = ann.client.sendUploadedAttachment(bob.userId, blob, photo.length);
  await assert.rejects(again, { code: 'removed' });
});
