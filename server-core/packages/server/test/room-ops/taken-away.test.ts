/** What a member may take away, or put in its place, who knows every id. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ownCopyOfEdit, ownCopyOfPost } from '@tarvesk/wire';
import { until } from '../federation/homeserver.ts';
import { type Member, startRoom } from './fixture.ts';

const READERS = ['bob:home.test', 'carl:home.test', 'dan:away.test', 'eve:away.test'] as const;

for (const settings of [{ type: 'channel' }, { type: 'group', readOnly: true }] as const) {
  test(`a reader of a ${settings.type} writes nothing into it, and takes nothing out of it`, async (t) => {
    const { home, roomId, ann, members } = await startRoom(t, READERS, settings);
    const [bob, carl, dan, eve] = members;
    if (!dan || !eve) return;
    await ann.post('post');
    await ann.run('pin', { msgId: 'post' });
    const isTold = ({ userId, server }: Member) =>
      server.framesOf(userId, 'channel-post').length * server.framesOf(userId, 'room-settings').length > 0;
    for (const member of members) await until(() => isTold(member));
    for (const member of members) member.heard();

    for (const [thief, victim] of [
      [carl, bob],
      [carl, dan],
      [eve, dan],
      [eve, bob],
    ] as const) {
      const { messages } = thief.server;
      const forged = { to: victim.userId, roomId, msgId: 'post', text: 'forged' };
      for (const msgId of ['new', 'post'])
        await messages.send(thief.userId, { ...forged, msgId }).catch(() => {});
      await messages.send(thief.userId, { ...forged, to: thief.userId });
      await messages.edit(thief.userId, 'post', [forged]).catch(() => {});
      for (const chat of [
        { peer: '', roomId },
        { peer: '', roomId: '' },
      ])
        await messages.deleteMessage(thief.userId, { msgId: 'post', ...chat }).catch(() => {});
      assert.deepEqual([victim.heard(), victim.server.heldBy(victim.userId)], [[], []], thief.userId);
    }
    assert.equal(home.store.getRoom(roomId)?.pinned?.length, 1);
    assert.ok(home.store.getChannelPost(roomId, 'post'));
  });
}

test('a post stays its author’s when somebody else edits it, and goes with all that his devices have of it', async (t) => {
  const { roomId, ann, members, change } = await startRoom(t, ['bob:home.test', 'dan:away.test'], {
    type: 'group',
  });
  const [bob, dan] = members;
  change({ editors: [dan.userId] });
  for (const [author, msgId] of [
    [bob, 'his'],
    [ann, 'hers'],
    [dan, 'dan’s'],
  ] as const)
    await author.post(msgId);
  const sealed = { epoch: 1, ct: 'c1', nonce: 'n' };
  await ann.run('channel-edit', { msgId: 'his', ...sealed });
  await dan.run('channel-edit', { msgId: 'hers', ...sealed });
  assert.match(await dan.run('channel-delete', { msgId: 'hers' }), /403/);

  const copies = (userId: string, msgId: string) =>
    [ownCopyOfPost(msgId), ownCopyOfEdit(msgId, 1)].map((id) => ({
      ...{ from: userId, to: userId, kind: 'selfsync', msgId: id, roomId },
    }));
  for (const [{ userId, server }, msgId] of [
    [bob, 'his'],
    [dan, 'dan’s'],
  ] as const) {
    for (const copy of copies(userId, msgId)) await server.deliverLocal(copy);
    const requester = userId === bob.userId ? bob : ann;
    await requester.server.messages.deleteMessage(requester.userId, { msgId, peer: '', roomId });
    await until(() => server.framesOf(userId, 'delete').some((frame) => frame.msgId === msgId));
    assert.deepEqual(server.heldBy(userId), []);
  }
});

test('what was written before a group shared one key is edited and deleted as before, here and elsewhere', async (t) => {
  const { roomId, ann, members } = await startRoom(t, ['bob:home.test', 'dan:away.test'], {
    type: 'group',
    gk: false,
    comments: true,
  });
  const [bob, dan] = members;
  for (const author of [bob, dan]) {
    const readers = [ann, bob, dan].filter((member) => member !== author);
    const envelopes = readers.map(({ userId: to }) => ({ to, msgId: author.userId, text: 'old' }));
    await author.run('send', { envelopes });
  }
  await until(() => dan.server.heldBy(dan.userId).length === 1);
  await ann.run('gk-convert');
  for (const author of [bob, dan]) {
    const msgId = author.userId;
    const reader = author === bob ? dan : bob;
    await author.server.messages.edit(author.userId, msgId, [{ to: reader.userId, roomId, text: 'new' }]);
    const shown = () => reader.server.heldBy(reader.userId).find((held) => held?.msgId === msgId)?.text;
    await until(() => shown() === 'new');
    // Whoever deletes his own would take the other's along, with its files.
    const sealed = { epoch: 1, ct: 'c0', nonce: 'n' };
    await ann.run('channel-post', { msgId: `thread of ${msgId}`, ...sealed });
    assert.match(await reader.run('channel-post', { msgId, ...sealed }), /409/);
    const comment = { thread: `thread of ${msgId}`, msgId, ...sealed };
    assert.match(await reader.run('comment-post', comment), /409/);
    await author.server.messages.deleteMessage(author.userId, { msgId, peer: '', roomId });
    await until(() => shown() === undefined);
  }
});

test('what its author deletes while it is still on its way is shown to nobody', async (t) => {
  for (const gk of [true, false]) {
    const members = ['bob:home.test', 'dan:away.test'];
    const {
      home,
      roomId,
      ann,
      members: others,
    } = await startRoom(t, members, { type: 'group', gk, comments: true });
    if (gk) {
      await home.messages.eraseChat(ann.userId, { peer: 'zoe:away.test', msgIds: ['post'], more: true });
      await ann.post('post');
      assert.ok(home.store.getChannelPost(roomId, 'post'), 'it was another message');
    }
    for (const member of others) {
      const { userId, server } = member;
      const msgId = `of ${userId}`;
      await server.messages.deleteMessage(userId, { msgId, peer: '', roomId });
      if (gk) {
        await member.post(msgId);
        await member.run('comment-delete', { msgId: 'comment' });
        await member.run('comment-post', {
          thread: 'post',
          msgId: 'comment',
          epoch: 1,
          ct: 'c0',
          nonce: 'n',
        });
      } else await member.run('send', { envelopes: [{ to: ann.userId, msgId, text: 'wrong' }] });
      assert.equal(home.store.getChannelPost(roomId, msgId), null);
    }
    assert.deepEqual(home.heldBy(ann.userId), []);
    assert.equal(home.store.commentCount(roomId, 'post'), 0);
  }
});

test('what is deleted while it is on its way to another homeserver goes there as well', async (t) => {
  const { home, roomId, ann, members } = await startRoom(t, ['dan:away.test'], { type: 'group', gk: false });
  const [dan] = members;
  const sending = ann.run('send', { envelopes: [{ to: dan.userId, msgId: 'late', text: 'wrong' }] });
  await home.messages.deleteMessage(ann.userId, { msgId: 'late', peer: '', roomId });
  await sending;
  await until(() => dan.server.heldBy(dan.userId).length === 0);
});
