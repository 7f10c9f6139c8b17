/** What a device makes of its homeserver's answer about all rooms. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ClientEvent } from '@tarvesk/client/inside';
import type { Fields } from '@tarvesk/wire';
import { person } from './support/people.ts';
import { until } from './support/post-office.ts';

const ROOM = '!r:x.org';
const KNOWN = { head: 5, changedAt: 10, editedAt: 0, first: 1 };

for (const [name, reply, expected, mark] of [
  ['nothing new', { rooms: { [ROOM]: [5, 10, 0, 1] } }, [], KNOWN],
  ['the user was removed', { rooms: {} }, ['kicked'], undefined],
  ["the room's home is silent", { rooms: {}, silent: [ROOM] }, [], KNOWN],
  ['an older homeserver could not ask', { silent: undefined, heads: {} }, [], KNOWN],
  [
    'another name',
    { rooms: { [ROOM]: [5, 11, 0, 1] } },
    ['room-settings'],
    { ...KNOWN, changedAt: 11, muted: {} },
  ],
  ['old posts are gone', { rooms: { [ROOM]: [5, 10, 0, 4] } }, ['room-pruned'], { ...KNOWN, first: 4 }],
  ['a restored homeserver', { rooms: { [ROOM]: [3, 10, 0, 1] } }, [], { ...KNOWN, head: 3 }],
] as const satisfies [string, Fields, string[], object | undefined][])
  test(`rooms compared: ${name}`, async () => {
    const client = await person('reader');
    client.roomMarks = new Map([[ROOM, KNOWN]]);
    const events: ClientEvent[] = [];
    client.link.onEvent = (event) => void events.push(event);
    client.link.isStopped = false;
    let asked = 0;
    client._post = async () => {
      asked++;
      return { silent: [], ...reply };
    };
    client._get = async () => ({ id: ROOM, type: 'group', name: 'Другое' });
    client.rooms.lookForNews(0);
    await until(() => asked > 0);
    await until(async () => {
      await client.commit({ force: true });
      return (
        events.length >= expected.length &&
        JSON.stringify(client.roomMarks?.get(ROOM)) === JSON.stringify(mark)
      );
    });
    client.link.isStopped = true;
    assert.deepEqual(
      events.map(({ kind }) => kind),
      expected,
    );
  });
