import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { eventually, type HomeserverProcess, homeserverProcess, type User } from './homeserver-process.ts';
import { freePorts, isFree } from './ports.ts';

/** The domain of a server without a fixed address. Others look for it at the usual ports, so it can move. */
const MOVING = '127.0.0.1';

interface Member {
  readonly server: HomeserverProcess;
  readonly port: number;
  readonly user: User;
}

/**
 * Starts several servers that know each other's addresses, with one user each. `ports` are those on which they look for
 * others.
 */
async function network(
  t: TestContext,
  domains: readonly string[],
  ports: readonly number[],
): Promise<Member[]> {
  const own = await freePorts(domains.length);
  const addresses = domains.map((domain, index) => [domain, `http://127.0.0.1:${own[index]}`] as const);
  const env = {
    TARVESK_RESOLVER: JSON.stringify(Object.fromEntries(addresses.filter(([domain]) => domain !== MOVING))),
    TARVESK_PORTS: ports.join(),
  };
  return Promise.all(
    domains.map(async (domain, index) => {
      const server = homeserverProcess(t, domain, env);
      const port = domain === MOVING ? Number(ports[0]) : Number(own[index]);
      await server.start(port);
      return { server, port, user: await server.register('user') };
    }),
  );
}

/** The texts that the reader has, from one writer or from all. */
async function textsOf(reader: User, writer?: User): Promise<string[]> {
  const { messages = [] } = await reader.inbox();
  const envelopes = messages.map(({ envelope }) => envelope as { from: string; text: string });
  return envelopes.filter(({ from }) => !writer || from === writer.userId).map(({ text }) => text);
}

const write = (from: User, to: User, text: string) =>
  from.call('send', { to: to.userId, msgId: `${text} ${from.userId} ${to.userId}`, text });

/** One user does everything to another that users can do, and both sides are looked at. In the end their chat is erased. */
async function exchange(here: Member, there: Member): Promise<void> {
  const [writer, reader] = [here.user, there.user];
  const msgId = `first ${writer.userId} ${reader.userId}`;
  const heldByReader = () => textsOf(reader, writer);
  assert.equal((await write(writer, reader, 'first')).delivered, true);
  await reader.call('receipt', { to: writer.userId, msgIds: [msgId], status: 'read' });
  const receipts = async () =>
    (await writer.inbox()).receipts?.filter(({ msgIds }) => String(msgIds) === msgId) ?? [];
  const received = await eventually(receipts, ({ length }) => length === 2);
  assert.deepEqual(received.map(({ status }) => status).sort(), ['read', 'server']);

  await writer.call('edit', { msgId, envelopes: [{ to: reader.userId, text: 'second' }] });
  assert.ok((await heldByReader()).includes('second'));

  const request = here.server.sign(there.server.domain, 'delete-request', { msgId, from: writer.userId });
  await there.server.federation('delete-request', request);
  // The reader's devices hear of the deletion. The writer's don't, since their server has no copy of this message.
  await eventually(reader.inbox, ({ deletions }) => deletions?.some((deletion) => deletion.msgId === msgId));
  assert.ok(!(await heldByReader()).includes('second'));
  await assert.rejects(there.server.federation('delete-request', request), /409 .*повтор запроса/);

  for (const ttl of ['1d', '']) {
    await writer.call('conversation/retention', { peer: reader.userId, ttl });
    const periods = (await reader.call('dm-retention')).retention as { peer: string; ttl: string }[];
    assert.equal(periods.find(({ peer }) => peer === writer.userId)?.ttl ?? '', ttl);
  }

  await write(writer, reader, 'third');
  await writer.call('conversation/delete', { peer: reader.userId });
  assert.deepEqual(await heldByReader(), []);
  assert.equal((await reader.inbox()).convPurges?.at(-1)?.peer, writer.userId);
}

test('two homeservers carry all that users do to each other, in both directions', async (t) => {
  const [one, two] = await network(t, ['one.test', 'two.test'], await freePorts(1));
  assert.ok(one && two);
  await exchange(one, two);
  await exchange(two, one);
});

test('of five homeservers one fails, moves and returns, one fails with mail waiting: each message arrives once', async (t) => {
  if (!(await isFree(8801))) return t.skip('a homeserver that runs on this machine would be found instead');
  const ports = await freePorts(2);
  const members = await network(t, [MOVING, 'a.test', 'b.test', 'c.test', 'd.test'], ports);
  const [moving, ...others] = members;
  const [restarted] = others;
  assert.ok(moving && restarted);
  const everybodyWrites = (text: string, writers = members) =>
    Promise.all(
      writers.flatMap(({ user }) =>
        members.filter((other) => other.user !== user).map((other) => write(user, other.user, text)),
      ),
    );

  assert.ok((await everybodyWrites('before')).every(({ delivered }) => delivered));
  await moving.server.kill();
  const replies = await everybodyWrites('meanwhile', others);
  assert.equal(replies.filter(({ queued }) => queued).length, others.length);
  const msgId = `meanwhile ${restarted.user.userId} ${moving.user.userId}`;
  await restarted.user.call('edit', { msgId, envelopes: [{ to: moving.user.userId, text: 'changed' }] });
  await restarted.server.kill();

  await moving.server.start(Number(ports[1]));
  // The server that had failed with waiting messages sends them by itself.
  await restarted.server.start(restarted.port);
  await Promise.all(others.map(({ server }) => server.drainOutbox()));
  await eventually(
    () => textsOf(moving.user),
    (texts) => texts.length >= 8 && texts.includes('changed'),
  );
  assert.ok((await everybodyWrites('after')).every(({ delivered }) => delivered));
  await Promise.all(others.map(({ server }) => server.drainOutbox()));

  for (const { user } of members) {
    const texts = [...others.flatMap(() => ['after', 'before']), 'meanwhile', 'meanwhile', 'meanwhile'];
    if (user === moving.user) texts.push('changed');
    assert.deepEqual((await textsOf(user)).sort(), texts.sort(), user.userId);
  }
  for (const other of others) {
    await exchange(moving, other);
    await exchange(other, moving);
  }
});
