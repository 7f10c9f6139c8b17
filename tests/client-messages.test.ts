import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import type { ClientEvent } from '@tarvesk/client/inside';
import { type ClientDevice, clientDevice, textsOf } from './client-device.ts';
import { eventually } from './homeserver-process.ts';
import { homeserver, homeservers } from './two-homeservers.ts';
import { unreliableNetwork } from './unreliable-network.ts';

const ALICE = 'alice:one.test';
const BOB = 'bob:two.test';
const MALLORY = 'mallory:two.test';
/** More messages than a homeserver pushes at once. The inbox has to bring the rest. */
const BACKLOG = 310;

/** Kinds of events that only the user's homeserver and own devices may cause. */
const RESERVED =
  `account app-lock archive archive-req avatar alias bank-conflict call-taken chat-bg chat-focus cmseen
  conn conv-purge delete delivery-status draft dup edit ek-mine ek-peer fav-folders fav-move gk-key gk-lock invited
  key-changed kicked legacy oauth-login oauth-site owner peer-gone ready resend retention retention-state role
  session-revoked sync-edit sync-pin sync-read sync-sent tovels`.split(/\s+/);

const FIELDS =
  `edit ek from fromDevice handshake kind msgId payload redeliver rekey req rkSig roomId sched selfsync
  share sp toDevice type want`.split(/\s+/);
const ODD = [null, 7, '', 'x', ALICE, [null], { id: {} }, true];

const shows = (device: ClientDevice, count: number): Promise<string[]> =>
  eventually(
    async () => device.texts(),
    ({ length }) => length >= count,
  );

const readIds = ({ events }: ClientDevice): string[] =>
  events.flatMap((event) => (event.kind === 'receipt' && event.status === 'read' ? event.msgIds : []));

/**
 * The texts in their order. The "late" ones may come anywhere: they waited for a homeserver, came from an own device, or were
 * written while others caught up.
 */
const inOrder = (texts: readonly string[]): string[] => {
  const isLate = (text: string) => text.startsWith('late');
  return [...texts.filter((text) => !isLate(text)), ...texts.filter(isLate).sort()];
};

describe('messages between real homeservers', { concurrency: true }, () => {
  test('five devices hold every text once, whoever was away and whichever homeserver fell', async (t) => {
    const { one, two } = await homeservers(t);
    const [a1, b1] = await Promise.all([one.device(ALICE, 'a1'), two.device(BOB, 'b1')]);
    const [a2, b2, b3] = await Promise.all([
      one.device(ALICE, 'a2', { isFirst: false }),
      two.device(BOB, 'b2', { isFirst: false }),
      two.device(BOB, 'b3', { isFirst: false, epochKeys: false }),
    ]);
    const devices = [a1, a2, b1, b2, b3];
    const said: { by: ClientDevice; text: string; msgId: string }[] = [];
    const say = async (by: ClientDevice, text: string): Promise<void> => {
      const msgId = await by.say(by.userId === ALICE ? BOB : ALICE, text);
      said.push({ by, text, msgId });
    };
    const everybodyHoldsAll = async (): Promise<void> => {
      for (const device of devices) {
        const texts = said.filter(({ by }) => by !== device).map(({ text }) => text);
        assert.deepEqual(
          inOrder(await shows(device, texts.length)),
          inOrder(texts),
          device.client.deviceId ?? '',
        );
      }
    };

    for (const device of devices) await say(device, `from ${device.client.deviceId}`);
    await everybodyHoldsAll();

    const away = [a2, b2, b3];
    for (const device of away) {
      await device.client.commit({ force: true });
      device.kill();
    }
    for (let i = 0; i < BACKLOG; i++) await say(a1, `text ${i}`);
    await two.kill();
    await say(a1, 'late: queued by the homeserver');
    await Promise.all([say(a1, 'late: repeated by the host'), two.restart()]);
    await one.drainOutbox();

    b1.client.forceReconnect();
    const returned = Promise.all(away.map((device) => device.restart()));
    for (let i = 0; i < 10; i++) await say(a1, `late: meanwhile ${i}`);
    await returned;
    await say(b1, 'late: answer');
    await everybodyHoldsAll();

    const [last] = said.filter(({ by }) => by === a1).slice(-1);
    await b3.client.markRead(ALICE, [last?.msgId ?? ''], { now: true });
    for (const device of [a1, a2]) {
      await eventually(
        async () => readIds(device),
        (ids) => ids.includes(last?.msgId ?? ''),
      );
    }

    const pages: string[] = [];
    for (let before = 0, isOldest = false; !isOldest; ) {
      const { rows, oldest = true } = await b2.client.getHistoryPage({ peer: ALICE, before, limit: 100 });
      pages.unshift(...textsOf(rows));
      before = rows[0]?.seq ?? 0;
      isOldest = oldest;
    }
    assert.deepEqual(inOrder(pages), inOrder(said.map(({ text }) => text)));
  });

  test('a network that drops, delays, repeats and stalls loses nothing and doubles nothing', async (t) => {
    const { one } = await homeserver(t);
    const network = await unreliableNetwork(t, one.port);
    const carol = 'carol:one.test';
    const [far, near] = await Promise.all([
      clientDevice(t, { userId: carol, deviceId: 'c1', baseUrl: network.baseUrl }),
      one.device(ALICE, 'a1'),
    ]);
    const [toFar, toNear]: [string[], string[]] = [[], []];
    const talk = async (
      from: ClientDevice,
      to: ClientDevice,
      texts: string[],
      text: string,
    ): Promise<void> => {
      texts.push(text);
      await from.say(to.userId, text);
    };

    for (const fault of ['delays', 'duplicates', 'drops', 'sockets blocked', 'stalls'] as const) {
      network.suffer(fault);
      if (fault === 'sockets blocked') network.cut();
      for (let i = 0; i < 10; i++) {
        await talk(near, far, toFar, `${fault} ${i}`);
        if (fault !== 'stalls') await talk(far, near, toNear, `${fault} ${i}`);
      }
      if (fault === 'stalls') {
        network.suffer('none');
        far.client.forceReconnect();
      }
      assert.deepEqual(await shows(far, toFar.length), toFar);
      assert.deepEqual(await shows(near, toNear.length), toNear);
      if (fault !== 'sockets blocked') continue;
      network.suffer('none');
      await eventually(
        async () => far.client.connState(),
        ({ online }) => online,
      );
    }
  });

  test('whatever a peer forges, it speaks for nobody else and silences nobody', async (t) => {
    const { one, two } = await homeservers(t);
    const [a1, bob, mallory] = await Promise.all([
      one.device(ALICE, 'a1'),
      two.device(BOB, 'b1'),
      two.device(MALLORY, 'm1'),
    ]);
    const a2 = await one.device(ALICE, 'a2', { isFirst: false, epochKeys: false });
    const victims = [a1, a2];
    for (const peer of [bob, mallory]) await peer.say(ALICE, 'hello');
    for (const device of victims) await shows(device, 2);
    const before = victims.map(({ events }) => events.length);
    const trusted = () =>
      victims.map(({ client }) => {
        const { pins, verified, channelKeys, purged, dmRetention, privacy, token } = client.serializeState();
        return structuredClone({
          pin: pins[BOB],
          verified,
          channelKeys,
          purged,
          // Mallory may set a period in the chat with himself, like anybody.
          period: dmRetention[BOB],
          privacy,
          token,
        });
      });
    const known = trusted();
    const post = (envelope: object) =>
      mallory.client._post('/_tarvesk/client/v1/send', envelope).catch(() => null);

    const claims = {
      from: BOB,
      peer: BOB,
      to: BOB,
      kind: 'session-revoked',
      _self: true,
      inner: { t: 'text', body: 'forged' },
    };
    for (const t of [...RESERVED, 'sys']) {
      const inner = JSON.parse(
        JSON.stringify({ ...claims, t, msgId: `inner ${t}`, sys: 'retention', ttl: '1d' }),
      );
      await mallory.client.messages.sendObject(ALICE, inner);
    }
    for (const field of FIELDS) {
      for (const value of ODD) {
        const { envs } = await mallory.client.messages.envelopesFor(ALICE, { t: 'text', body: 'odd' });
        await Promise.all(envs.map((envelope) => post({ ...envelope, [field]: value })));
      }
    }
    const { envs } = await bob.client.messages.envelopesFor(ALICE, { t: 'text', body: 'from bob' });
    for (const envelope of envs) await post({ ...envelope, from: BOB });
    for (const envelope of envs) await bob.client._post('/_tarvesk/client/v1/send', envelope);
    const signed = two.sign('one.test', 'send', {
      to: ALICE,
      from: ALICE,
      msgId: 'own',
      kind: 'selfsync',
      selfsync: 'x',
    });
    await assert.rejects(one.federation('send', signed), /403/);
    await mallory.say(ALICE, 'the end');

    for (const [index, device] of victims.entries()) {
      await eventually(
        async () => device.texts(),
        (texts) => texts.includes('the end') && texts.includes('from bob'),
      );
      // Events that don't count here: those of a lost line, as happens on a busy machine.
      const isOfLine = (event: ClientEvent) =>
        (event.kind === 'conn' || event.kind === 'ready') && !('msgId' in event);
      const events = device.events
        .slice(before[index])
        .filter((event) => !(event.kind === 'resend' && event.peer === MALLORY) && !isOfLine(event));
      const kinds = new Set(events.map(({ kind }) => kind));
      assert.deepEqual(
        RESERVED.filter((kind) => kinds.has(kind as never)),
        [],
      );
      assert.ok(kinds.has('sys'));
      assert.deepEqual(textsOf(events.filter(({ from }) => from !== MALLORY)), ['from bob']);
      assert.deepEqual(
        events.filter(({ _self, _selfReceipt }) => _self || _selfReceipt),
        [],
      );
    }
    assert.deepEqual(trusted(), known);
  });
});
