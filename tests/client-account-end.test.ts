import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { type ClientEvent, TarveskClient } from '@tarvesk/client/inside';
import { createServer } from '@tarvesk/server';
import { historyOf } from '../server-core/packages/server/test/store/reading.ts';
import { eventually } from './homeserver-process.ts';
import { until as waitUntil } from './patience.ts';
import { freePorts } from './ports.ts';

const DAY = 86_400_000;
const PASSWORD = 'correct horse';

/** Homeservers that know each other's address, with one clock that the test sets. */
async function homeservers<Domain extends string>(t: TestContext, ...domains: Domain[]) {
  const clock = { ahead: 0 };
  const ports = await freePorts(domains.length);
  const resolver = Object.fromEntries(
    domains.map((domain, index) => [domain, `http://127.0.0.1:${ports[index]}`]),
  );
  const servers = await Promise.all(
    domains.map((domain, index) =>
      createServer({
        domain,
        ports: [ports[index] ?? 0],
        resolver,
        federationAllowPrivate: true,
        now: () => Date.now() + clock.ahead,
        log: () => {},
      }),
    ),
  );
  t.after(async () => {
    for (const server of servers) server.closeAll();
    await Promise.all(servers.map(({ closed }) => closed));
  });
  const [server] = servers;
  assert.ok(server);

  async function user(name: string, domain: string = server?.domain ?? '', laterDevice = '') {
    const userId = `${name}:${domain}`;
    const client = new TarveskClient({
      name,
      userId,
      baseUrl: resolver[domain] ?? '',
      deviceId: laterDevice || `${name}-1`,
    });
    await client.init();
    await (laterDevice ? client.login(PASSWORD) : client.register(PASSWORD));
    await client.publishDevice();
    const events: ClientEvent[] = [];
    await client.connectRealtime((event) => void events.push(event));
    t.after(() => client.disconnectRealtime());
    return { client, userId, events };
  }
  return { clock, server, servers, user };
}

const until = <T>(what: string, found: () => T | undefined | false) => waitUntil(found, what);

test('an account is deleted a week after its user asked, and every device is signed out', async (t) => {
  const { clock, server, servers, user } = await homeservers(t, 'one.test', 'two.test');
  const [anna, boris, clara] = await Promise.all([user('anna'), user('boris'), user('clara', 'two.test')]);
  await boris.client.send(anna.userId, 'hello');
  // Anna owns a room that lives on the other homeserver. It stays when her account is deleted.
  const away = servers[1]?.store;
  const roomId = '!0123456789abcdef:two.test';
  const people = [anna.userId, clara.userId];
  away?.saveRoom({
    id: roomId,
    type: 'group',
    name: 'room',
    creator: clara.userId,
    owner: anna.userId,
    admins: [anna.userId],
    members: people,
    subscribers: [],
    createdAt: 1,
  });

  const { id: kitchen } = await clara.client.createGroup('kitchen', { gk: true });
  await clara.client.invite(kitchen, anna.userId);
  await eventually(
    () => anna.client.sendRoomWithId(kitchen, 'recipe', 'plum cake').catch(() => null),
    (sent) => sent,
  );

  const { mediaId: kept = '' } = await anna.client.sendAttachment(anna.userId, new Uint8Array(9));

  const strangers = await Promise.all([user('dora'), user('emil', 'two.test')]);
  for (const { client, userId } of strangers) {
    client.disconnectRealtime();
    await anna.client.send(userId, 'farewell');
  }

  await assert.rejects(anna.client.requestAccountDeletion('wrong password'), /Неверный пароль/);
  await anna.client.requestAccountDeletion(PASSWORD);
  assert.deepEqual(await anna.client.cancelAccountDeletion(), { ok: true, cancelled: true });
  const { graceMs } = await anna.client.requestAccountDeletion(PASSWORD, { remoteRooms: [roomId] });
  assert.equal(graceMs, 7 * DAY);
  clock.ahead = 7 * DAY + 1000;
  await server.runAccountDeletions();

  assert.equal(server.storage.has(kept), false);

  const end = await until('sign-out', () => anna.events.find(({ kind }) => kind === 'session-revoked'));
  assert.equal(end.kind === 'session-revoked' && end.reason, 'account-deleted');
  const gone = await until('notice', () => boris.events.find(({ kind }) => kind === 'peer-gone'));
  assert.equal(gone.kind === 'peer-gone' && gone.userId, anna.userId);
  await assert.rejects(anna.client.login(PASSWORD), /Этот аккаунт удалён/);
  const room = away?.getRoom(roomId);
  assert.deepEqual([room?.owner, room?.members], [clara.userId, [clara.userId]]);

  const later = await user('clara', 'two.test', 'clara-2');
  const { posts } = await eventually(
    () => later.client.getJournal(kitchen),
    ({ posts: [post] }) => post && !post.error,
  );
  assert.partialDeepStrictEqual(posts, [{ from: anna.userId, text: 'plum cake' }]);

  for (const { client, events } of strangers) {
    await client.connectRealtime((event) => void events.push(event));
    await until('last words', () =>
      events.some((event) => event.kind === 'text' && event.text === 'farewell'),
    );
  }
});

/** An owner whose account passes to an heir. The owner is not heard of any more after `inherit`. */
async function withHeir(t: TestContext, settings: { mode?: 'memorial' } = {}) {
  const home = await homeservers(t, 'one.test', 'two.test');
  const { clock, server, user } = home;
  const [owner, heir, witness] = await Promise.all([
    user('owner'),
    user('heir'),
    user('witness', 'two.test'),
  ]);
  const trustees = [
    { userId: heir.userId, role: 'heir' },
    { userId: witness.userId, role: 'witness' },
  ];
  await owner.client.legacySet({ trustees, ...settings });
  for (const { client } of [heir, witness]) {
    const duties = await eventually(client.legacyDuties, ({ length }) => length === 1);
    assert.equal(duties[0]?.owner, owner.userId);
    await client.legacyRespond(owner.userId, 'accept');
  }

  const later = async (days: number) => {
    clock.ahead += days * DAY;
    await server.runLegacy();
  };
  async function inherit(beforeEnd?: () => Promise<void>): Promise<void> {
    await owner.client.disconnectRealtime();
    // Any further request of the owner's client would be a sign of life, so it gets a wrong address.
    owner.client.baseUrl = 'http://127.0.0.1:9';
    await until('end of the link', () => server.sockets.size === 1);
    await later(91);
    for (const { client } of [heir, witness]) await client.legacyRespond(owner.userId, 'confirm');
    await beforeEnd?.();
    await later(31);
    const diedOn = new Date(Date.now() + clock.ahead).toISOString().slice(0, 10);
    await heir.client.legacyRespond(owner.userId, 'execute', { diedOn });
  }
  return { ...home, owner, heir, witness, inherit };
}

test('a letter waits for the heir, and only the heir reads it', async (t) => {
  const { owner, heir, witness, inherit } = await withHeir(t);
  const long = '𝄞 Кто это читает, тот помнит. '.repeat(9000);
  const { kept } = await owner.client.legacySeal(heir.userId, long);
  assert.ok(kept > 1000 && kept < long.length, String(kept));
  await inherit(() =>
    assert.rejects(heir.client.legacyOpenSealed(owner.userId), /Письмо откроется после исполнения/),
  );

  // The heir's account has got new keys since the letter was sealed.
  heir.client.formerKeys = [heir.client.account.exportSecret()];
  heir.client.account.importSecret(witness.client.account.exportSecret());
  const opened = await heir.client.legacyOpenSealed(owner.userId);
  assert.equal(opened.letter, long.slice(0, kept));
  assert.deepEqual([opened.from, opened.hasArchive, opened.isSigned], [owner.userId, false, true]);
  // On a new phone the heir's app doesn't know the owner yet.
  heir.client.contacts.delete(owner.userId);
  assert.equal((await heir.client.legacyOpenSealed(owner.userId)).isSigned, true);
  await assert.rejects(witness.client.legacyOpenSealed(owner.userId), /Только наследник/);
  const told = () => witness.events.flatMap((event) => (event.kind === 'legacy' ? event.ev : []));
  await until('end of the duty', () => told().includes('done'));
  assert.deepEqual(told(), ['invite', 'accepted', 'ask', 'update', 'waiting', 'ready', 'done']);
});

test('what was locked for years reaches its people after the death of its author, on new devices too', async (t) => {
  const { clock, server, user, owner, heir, witness, inherit } = await withHeir(t, { mode: 'memorial' });
  const unlockAt = Date.now() + 3000 * DAY;
  for (const { userId } of [heir, witness])
    await owner.client.sealTimeLock(userId, `for ${userId}`, unlockAt);
  const isLocked = ({ events }: typeof heir) => events.some((event) => event.kind === 'text' && event.tl);
  await until('the locked messages', () => [heir, witness].every(isLocked));
  await inherit();
  await heir.client.epoch.backupNow();
  const tablet = await user('heir', 'one.test', 'tablet');

  clock.ahead = 3000 * DAY + 60_000;
  await server.pruneAll();
  await server.drainScheduled();
  for (const { events, userId } of [heir, witness, tablet]) {
    const opening = await until('the text', () => events.find(({ kind }) => kind === 'tl-open'));
    assert.equal(opening.kind === 'tl-open' && opening.text, `for ${userId}`);
  }
});

test('two sides of a chat that set its auto-delete period at once both show the shorter one', async (t) => {
  const { user } = await homeservers(t, 'one.test', 'two.test');
  const people = await Promise.all([user('anna'), user('clara', 'two.test')]);
  const [anna, clara] = people;
  await anna.client.send(clara.userId, 'hello');
  await clara.client.send(anna.userId, 'hello');
  const set = [
    clara.client.setDmRetention(anna.userId, '1mo'),
    anna.client.setDmRetention(clara.userId, '1d'),
  ];
  // On a busy machine one side may hear of the other's period first. Then its own is refused.
  const [longer, shorter] = await Promise.all(set);
  assert.ok(longer && ('ok' in longer || longer.denied));
  assert.ok(shorter && ('ok' in shorter || shorter.denied));
  const [ttl, owner] = 'ok' in shorter ? ['1d', anna.userId] : ['1mo', clara.userId];
  for (const [i, { client }] of people.entries()) {
    const peer = people[1 - i]?.userId ?? '';
    const period = () => client.getDmRetention(peer);
    await until('the common period', () => period()?.ttl === ttl && period()?.owner === owner);
  }
});

test('one side of a chat sets its auto-delete period, and the other cannot loosen it', async (t) => {
  const { clock, server, user } = await homeservers(t, 'one.test');
  const [anna, boris] = await Promise.all([user('anna'), user('boris')]);
  const set = await anna.client.setDmRetention(boris.userId, '1d');
  assert.ok('ok' in set && set.owner === anna.userId);
  await until('notice', () => boris.client.getDmRetention(anna.userId)?.ttl === '1d');
  assert.equal(boris.client.canSetDmRetention(anna.userId), false);
  const refused = await boris.client.setDmRetention(anna.userId, '');
  assert.ok('error' in refused && refused.denied);

  // A forged notice neither takes over the period nor blocks later changes.
  const at = Date.now() + 100 * DAY;
  await boris.client.messages.sendObject(anna.userId, {
    t: 'sys',
    sys: 'retention',
    ttl: '',
    by: anna.userId,
    at,
  });
  await boris.client.send(anna.userId, 'after the forgery');
  await until('text', () => anna.events.find((event) => event.kind === 'text'));
  assert.deepEqual(anna.client.getDmRetention(boris.userId)?.ttl, '1d');

  clock.ahead = 2 * DAY;
  await server.pruneAll();
  const ofChat = historyOf(server.store, anna.userId)
    // Epoch keys in the history stay when a chat is erased, since they also open newer messages.
    .filter(
      ({ envelope }) => envelope?.kind !== 'ek-share' && (envelope?.sp || envelope?.from !== anna.userId),
    );
  assert.deepEqual(ofChat, []);
  const off = await anna.client.setDmRetention(boris.userId);
  assert.ok('ok' in off && off.owner === null);
  await until('end of the period', () => boris.client.canSetDmRetention(anna.userId));

  assert.deepEqual(await anna.client.expireMessages(anna.userId, { msgIds: ['x'] }), {
    ok: true,
    removed: 0,
  });
  const msg = await boris.client.send(anna.userId, 'short-lived');
  const expired = await anna.client.expireMessages(boris.userId, { msgIds: [msg.msgId, msg.msgId] });
  assert.ok(Number(expired.removed) >= 1, JSON.stringify(expired));
});
