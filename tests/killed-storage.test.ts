/** A homeserver is killed while people upload, forward and delete files. */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { randomHex } from '@tarvesk/crypto/bytes';
import { openSqlite } from '@tarvesk/platform';
import { INDEX_FILE } from '../server-core/packages/server/src/storage/index.ts';
import { eventually, homeserverProcess, type User } from './homeserver-process.ts';
import { freePort } from './ports.ts';

const [KILLS, PEOPLE, MOST_DELETED] = [3, 20, 100];

test('no kill takes a file that was stored, brings one back that was deleted, or leaves one that nobody knows', async (t) => {
  const server = homeserverProcess(t, 'one.test');
  const port = await freePort();
  await server.start(port);
  const people = await Promise.all(Array.from({ length: PEOPLE }, (_, n) => server.register(`user${n}`)));
  const media = join(server.folder, 'media');
  /** By media id, what the file holds. */
  const stored = new Map<string, string>();
  const deleted = new Set<string>();

  async function live({ call, userId }: User): Promise<void> {
    const own: string[] = [];
    for (;;) {
      const ciphertext = randomHex(1000);
      const peer = people[0]?.userId;
      const { mediaId } = await call('media/upload', { uploadId: randomHex(16), ciphertext, peer });
      own.push(String(mediaId));
      stored.set(String(mediaId), ciphertext);
      await call('media/tag', { mediaIds: [mediaId], peer: userId });
      const copy = await call('media/copy', { id: mediaId });
      stored.set(String(copy.mediaId), ciphertext);
      const old = own.length > 2 ? own.shift() : undefined;
      if (old === undefined) continue;
      // While a deletion is under way, the file may be there or not. So it belongs to neither list.
      stored.delete(old);
      const { removed } = await call('media/delete', { mediaId: old });
      assert.equal(removed, true);
      deleted.add(old);
    }
  }

  for (let kills = 0; kills < KILLS; kills++) {
    const lives = people.map((one) => live(one).catch(() => {}));
    const end = deleted.size + 1 + Math.random() * MOST_DELETED;
    await eventually(
      async () => deleted.size,
      (size) => size >= end,
    );
    await server.kill();
    await Promise.all(lives);
    await server.start(port);
    const [reader] = people;
    const read = async (id: string) => {
      const reply = await reader?.transfer(`media/raw?id=${id}`);
      return reply?.status === 200 ? Buffer.from(await reply.arrayBuffer()).toString('hex') : reply?.status;
    };
    for (const [id, content] of stored) assert.equal(await read(id), content, `${id} is there`);
    for (const id of deleted) assert.equal(await read(id), 404, `${id} is gone`);
    const list = openSqlite(join(media, INDEX_FILE), { readOnly: true });
    const known = new Set(
      list
        .prepare('SELECT id FROM files')
        .all()
        .map(({ id }) => `${id}.blob`),
    );
    list.close();
    assert.deepEqual(
      readdirSync(media).filter((name) => name.endsWith('.blob') && !known.has(name)),
      [],
    );
    assert.deepEqual(
      readdirSync(join(media, 'tmp')).filter((name) => name !== 'reserve'),
      [],
    );
  }
});
