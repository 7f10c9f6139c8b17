/** A device learns of its user's rooms after it was off, and a new device of the user as well. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ClientEvent } from '@tarvesk/client/inside';
import type { ClientDevice } from './client-device.ts';
import { eventually } from './homeserver-process.ts';
import { homeserver, people } from './two-homeservers.ts';
import { unreliableNetwork } from './unreliable-network.ts';

/** The rooms that events of this kind were about. */
const heard = ({ events }: ClientDevice, kind: ClientEvent['kind']): string[] =>
  events
    .filter((event) => event.kind === kind)
    .map((event) => String(event.kind === 'invited' ? event.room.id : event.roomId));

const textsIn = ({ events }: ClientDevice, room: string): string[] =>
  events.flatMap((event) => (event.roomId === room && event.kind === 'text' ? [event.text] : []));

async function stored({ client }: ClientDevice): Promise<void> {
  client.delivery.track({});
  await client.commit({ force: true });
}

test('a device that was off is told what its rooms did meanwhile', async (t) => {
  const { one, two, owner, ann, bob } = await people(t);
  const { client } = owner;
  const make = async (name: string, isGroup = true) => {
    const { id } = isGroup ? await client.createGroup(name, { gk: true }) : await client.createChannel(name);
    return id;
  };
  const [kept, lost, news] = [await make('Остаётся'), await make('Без Боба'), await make('Новости', false)];
  const readers = [ann, bob];
  for (const id of [kept, lost, news]) for (const { userId } of readers) await client.invite(id, userId);
  await client.sendRoomWithId(kept, 'first', 'Первое');
  await eventually(
    async () => readers.map((reader) => textsIn(reader, kept).length).join(),
    (counts) => counts === '1,1',
  );
  for (const reader of readers) {
    await eventually(
      async () => reader.client.roomMarks?.get(kept)?.head,
      (head) => head === 1,
    );
    await stored(reader);
    reader.kill();
  }

  const [joined, withdrawn] = [await make('Новая'), await make('Передумали')];
  for (const { userId } of readers) {
    await client.kickMember(lost, userId);
    for (const id of [joined, withdrawn]) await client.invite(id, userId);
    await client.kickMember(withdrawn, userId);
  }
  await client.editRoom(kept, 'first', 'Первое, исправлено');
  for (let n = 2; n < 5; n++) await client.sendRoomWithId(kept, `m${n}`, `Пост ${n}`);
  await client.sendRoomWithId(news, 'n1', 'Новость');
  await client.setRoomProfile(kept, { name: 'Другое имя' });

  for (const reader of readers) await reader.restart();
  for (const reader of readers) {
    await eventually(
      async () =>
        [
          textsIn(reader, kept).length,
          textsIn(reader, news).length,
          heard(reader, 'kicked').includes(lost),
        ].join(),
      (seen) => seen === '4,1,true',
    );
    assert.deepEqual(textsIn(reader, kept), ['Первое', 'Пост 2', 'Пост 3', 'Пост 4'], reader.userId);
    assert.ok(!heard(reader, 'kicked').includes(kept));
    assert.deepEqual(
      new Set(heard(reader, 'invited').filter((id) => ![kept, lost, news].includes(id))),
      new Set([joined]),
    );
    assert.ok(heard(reader, 'room-settings').includes(kept));
    const edit = reader.events.find(({ kind }) => kind === 'edit');
    assert.equal(edit?.kind === 'edit' && edit.text, 'Первое, исправлено');
  }

  // The rooms' homeserver is down. The new device learns of them from its own homeserver, and asks again for the rest.
  bob.kill();
  await client.sendRoomWithId(kept, 'm5', 'Пост 5');
  await one.kill();
  await bob.restart();
  const tablet = await two.device(bob.userId, 'tablet', { isFirst: false });
  await one.restart();
  await eventually(
    async () => [...new Set(heard(tablet, 'invited'))].sort().join(),
    (rooms) => rooms === [kept, news, joined].sort().join(),
  );
  await eventually(
    async () => textsIn(bob, kept).at(-1),
    (text) => text === 'Пост 5',
  );

  // Devices that stay connected learn what the user does on another one.
  const own = await bob.client.createChannel('Своя');
  await eventually(
    async () => heard(tablet, 'invited'),
    (rooms) => rooms.includes(own.id),
  );

  // Bob has muted a section. When he turns it on again, its posts are shown.
  await client.setSectionsOn(kept, true);
  const sec = String((await client.secCreate(kept, { name: 'Тема' })).id);
  await bob.client.setSecOff(kept, sec);
  await eventually(
    async () => bob.client.roomMarks?.get(kept)?.muted?.[sec],
    (head) => head !== undefined,
  );
  await client.sendRoomWithId(kept, 'm6', 'В теме', null, { sec });
  await client.sendRoomWithId(kept, 'm7', 'Пост 7');
  await eventually(
    async () => textsIn(bob, kept).at(-1),
    (text) => text === 'Пост 7',
  );
  await bob.client.setSecOff(kept, sec, false);
  await eventually(
    async () => textsIn(bob, kept).at(-1),
    (text) => text === 'В теме',
  );
});

test('an updated device is told what its rooms wrote since its earlier version stopped', async (t) => {
  const { owner, bob } = await people(t);
  const { id } = await owner.client.createGroup('Группа', { gk: true });
  await owner.client.invite(id, bob.userId);
  await owner.say(bob.userId, 'Привет');
  await eventually(
    async () => bob.texts(),
    ({ length }) => length === 1,
  );
  // Bob's device has no marks of its rooms, as after an update from an earlier version.
  bob.client.roomMarks = null;
  await stored(bob);
  bob.kill();
  await owner.client.sendRoomWithId(id, 'm1', 'Ночью');
  await bob.restart();
  await eventually(
    async () => textsIn(bob, id),
    ([text]) => text === 'Ночью',
  );
});

test('a device that was off is told of posts that were moved', async (t) => {
  const { owner, bob } = await people(t);
  const { client } = owner;
  const { id } = await client.createGroup('Дом', { gk: true });
  await client.setSectionsOn(id, true);
  const council = String((await client.secCreate(id, { name: 'Совет', rule: { minRole: 'admin' } })).id);
  const bills = String((await client.secCreate(id, { name: 'Счета' })).id);
  await client.invite(id, bob.userId);
  const seq = new Map<string, number>();
  for (const [msgId, sec] of [
    ['plan', council],
    ['bill', null],
    ['last', null],
  ] as const)
    seq.set(msgId, Number((await client.sendRoomWithId(id, msgId, msgId, null, { sec })).seq));
  await eventually(
    async () => [textsIn(bob, id).sort().join(), bob.client.roomMarks?.get(id)?.head].join(),
    (seen) => seen === 'bill,last,3',
  );
  await stored(bob);
  bob.kill();

  await client.moveToSection(id, 'plan', seq.get('plan') ?? 0, null);
  await client.moveToSection(id, 'bill', seq.get('bill') ?? 0, bills);
  // By mistake a post is moved to a section that Bob can't read, and back.
  const slip = Number((await client.sendRoomWithId(id, 'slip', 'slip')).seq);
  for (const sec of [council, null]) await client.moveToSection(id, 'slip', slip, sec);
  await bob.restart();
  const moved = await eventually(
    async () => bob.events.flatMap((event) => (event.kind === 'edit' ? [[event.text, event.sec]] : [])),
    ({ length }) => length === 2,
  );
  assert.deepEqual(moved, [
    ['plan', null],
    ['bill', bills],
  ]);
  await eventually(
    async () => textsIn(bob, id),
    (texts) => texts.includes('slip'),
  );
});

test('posts come also where no live link gets through', async (t) => {
  const { one } = await homeserver(t);
  const network = await unreliableNetwork(t, one.port);
  const [owner, ann] = await Promise.all([
    one.device('owner:one.test', 'phone'),
    one.device('ann:one.test', 'phone', { baseUrl: network.baseUrl }),
  ]);
  const { id } = await owner.client.createGroup('Группа', { gk: true });
  await owner.client.invite(id, ann.userId);
  await owner.client.sendRoomWithId(id, 'm1', 'Раз');
  const hears = (texts: string) =>
    eventually(
      async () => textsIn(ann, id).join(),
      (heard) => heard === texts,
    );
  await hears('Раз');
  network.suffer('sockets blocked');
  network.cut();
  await owner.client.sendRoomWithId(id, 'm2', 'Два');
  await hears('Раз,Два');
});
