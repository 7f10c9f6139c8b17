/** A store as years of use leave it, at a tenth of the size. */
import { FEDERATION } from '@tarvesk/wire';
import { makeRoom } from '../../src/rooms/index.ts';
import type { Store } from '../../src/store/index.ts';

export const DOMAIN = 'one.test';
export const ANN = `ann:${DOMAIN}`;
export const ROOM = `!room:${DOMAIN}`;
export const userAt = (n: number): string => `u${n}:${DOMAIN}`;
const [COPIES, USERS, POSTS, GROUPS] = [300_000, 10_000, 2000, 5000];

/** Ann has a hundred thousand copies, and those of her chat with the first user lie behind all others. */
export function fill(store: Store, silentServers: readonly string[]): void {
  const insert = (into: string, rows: number, values: string) =>
    store.database
      .once(
        `INSERT INTO ${into} WITH RECURSIVE count(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM count WHERE n < ${rows})
          SELECT ${values} FROM count`,
      )
      .run();
  const user = (number: string) => `'u' || ${number} || ':${DOMAIN}'`;
  const ct = 'c'.repeat(50);
  const now = store.now();

  store.createAccount(ANN, { salt: '', hash: '', isAdmin: true });
  store._tx(() => {
    insert(
      'accounts (userId, data, isAdmin, createdAt)',
      USERS,
      `${user('n')}, '{"salt":"","hash":""}', 0, 1`,
    );
    insert('peers (userId, peer)', USERS, `${user('n')}, '${ANN}'`);
    insert(
      'history (seq, userId, at, msgId, envelope)',
      COPIES,
      `n, '${ANN}', ${now - COPIES} + n, 'm' || n, json_object('from', ${user('iif(n < 1000, 1, 2 + n % 500)')},
        'to', '${ANN}', 'msgId', 'm' || n, 'ct', '${ct}')`,
    );
    insert(
      'archive (userId, chat, msgId, at, ver, blob, useq)',
      COPIES / 10,
      `'${ANN}', 'chat', 'a' || n, n, 1, '${ct}', ${COPIES} + n`,
    );
    insert('dm_retention (userId, peer, ttl, at)', COPIES, `'${ANN}', 'p' || n, '1y', 1`);
    insert('purge_marks (userId, peer, seq, at)', COPIES, `'${ANN}', 'p' || n, 1, 1`);
  });
  // Of others she takes no more periods.
  store.addPeer(ANN, 'bob:peer.test');
  store.seq = 2 * COPIES;
  const large = { from: ANN, to: userAt(1), msgId: 'large', ct: 'c'.repeat(1_000_000) };
  for (let n = 0; n < 18; n++) store.appendHistory(userAt(1), { envelope: { ...large, toDevice: `d${n}` } });

  const members = [ANN, ...Array.from({ length: USERS }, (_, n) => userAt(n + 1))];
  const made = makeRoom({ type: 'group', gk: true, name: 'Room', creator: ANN, domain: DOMAIN, now });
  store.createRoom({ ...made, id: ROOM, members, comments: true });
  store._tx(() => {
    for (let n = 0; n < GROUPS; n++) store.createRoom({ ...made, id: `!own${n}:${DOMAIN}` });
    for (let n = 0; n < POSTS; n++) {
      const post = { from: ANN, epoch: 1, ct, nonce: 'n' };
      store.appendChannelPost(ROOM, { ...post, msgId: `p${n}` });
      store.toggleReaction(ROOM, `p${n}`, '👍', userAt(n));
      store.commentAdd(ROOM, 'p0', { ...post, msgId: `c${n}` });
    }
    for (const domain of silentServers) {
      const body = { from: ANN, to: `bob:${domain}`, msgId: domain, ct };
      store.enqueueOutbox({ id: domain, domain, path: `${FEDERATION}send`, body, at: now, attempts: 1 });
    }
  });
}
