/** A user who blocks another one still reads that one's posts in a group that both are in. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { eventually } from './homeserver-process.ts';
import { people } from './two-homeservers.ts';

test('who has blocked somebody reads what that one writes in their group, and nothing else of him', async (t) => {
  const { owner, ann, bob } = await people(t);
  const { id } = await owner.client.createGroup('Трое');
  const members = [owner, ann, bob];
  for (const { userId } of [ann, bob]) await owner.client.invite(id, userId);
  for (const { userId, client } of members)
    await client.setPrivacy({
      blocked: members.map((other) => other.userId).filter((other) => other !== userId),
    });
  for (const { userId, client } of members) {
    for (const other of members) if (other.userId !== userId) await client.send(other.userId, 'мимо');
    await client.sendRoomWithId(id, userId, userId);
  }
  for (const { userId, texts } of members) {
    const others = members.map((other) => other.userId).filter((other) => other !== userId);
    const read = await eventually(
      async () => texts().sort(),
      ({ length }) => length >= others.length,
    );
    assert.deepEqual(read, others.sort());
  }
  for (const { userId, client } of members) await client.editRoom(id, userId, 'иначе');
  for (const { events } of members)
    await eventually(
      async () => events.filter(({ kind }) => kind === 'edit'),
      ({ length }) => length === 2,
    );
});
