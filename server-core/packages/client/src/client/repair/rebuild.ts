/** Rebuilds broken sessions with as few handshakes as possible, and asks again for what stayed unreadable. */
import { isRecent } from '../../util/throttle.ts';
import { after } from '../../util/timers.ts';
import type { Device } from '../devices/types.ts';
import type { Client } from '../types/client.ts';
import type { RepairMembers, SessionRepair } from './types.ts';

/** Of one sender. A long backlog may lose its keys with a single device. */
const LOST_MAX = 10_000;
/** Of all senders: strangers can send what nobody can read. */
const LOST_IN_ALL = 50_000;
const COUNT_EVERY = 500;
const WANT_MAX = 200;
const REPAIR_EVERY_MS = 6000;
/** A question may be unreadable itself, or reach a host that is about to end. */
const ASK_AGAIN_MS = 60_000;
const MAX_ASKS = 5;
/** A peer answers a hundred in 15 seconds. */
const ASK_FOR_REST_MS = 30_000;

export function dropSession(c: Client, addr: string): void {
  c.sessions.delete(addr);
  c.pendingHandshake.delete(addr);
  delete c._peerIdk[addr];
}

/** The next message to the peer then starts a new session with each of its devices. */
export function dropPeerSessions(c: Client, peer: string, devices: readonly Device[]): void {
  const addrs =
    devices.length > 0 ? devices.map(({ deviceId }) => c.messages.addressOf(peer, deviceId)) : [peer];
  for (const addr of addrs) {
    dropSession(c, addr);
    c.repair.renewedAt.delete(addr);
  }
}

/** Carries the new handshakes, and the ids that the peer shall send again. */
export async function ping(c: Client, peer: string): Promise<void> {
  const want = c.repair.takeLost(peer);
  const { delivered, queued } = await c.messages.sendObject(peer, {
    t: 'hs',
    ...(want.length > 0 && { want }),
  });
  if (delivered || queued) c.repair.forgetLost(peer, want);
}

export function sessionRepair(c: Client) {
  const deferred = new Map<string, { peer: string; deviceId: string | null }>();
  /** Sender and message to the last time that it was asked for. */
  const asked = new Map<string, { at: number; times: number }>();
  const askingAgain = new Set<string>();
  let noted = 0;

  /** Only one side may start the new session, or the two would swap handshakes for ever. */
  async function ask(peer: string): Promise<void> {
    try {
      if (c.userId < peer) return await ping(c, peer);
      const want = c.repair.takeLost(peer);
      if (await c.repair.requestRekey(peer, want)) c.repair.forgetLost(peer, want);
    } finally {
      // The question may not have left, and the answer may be lost.
      askAgainLater(peer);
    }
  }

  async function rebuild(peer: string): Promise<void> {
    await ask(peer).catch(() => {});
    if (c.userId < peer) c.delivery.emit({ kind: 'resend', peer });
  }

  function askAgainLater(peer: string): void {
    if (askingAgain.has(peer) || !c._lost.has(peer)) return;
    askingAgain.add(peer);
    after(c.repair.takeLost(peer).length > 0 ? ASK_FOR_REST_MS : ASK_AGAIN_MS, () => {
      askingAgain.delete(peer);
      if (c.link.connection.isOver || !c._lost.get(peer)?.size) return undefined;
      if (c.repair.takeLost(peer).length > 0) return ask(peer);
      // All of them were asked for since this timer was set.
      return askAgainLater(peer);
    });
  }

  function drop(peer: string, msgId: string): void {
    asked.delete(`${peer}|${msgId}`);
    c._lost.get(peer)?.delete(msgId);
    if (c._lost.get(peer)?.size === 0) c._lost.delete(peer);
  }

  function makeRoom(): void {
    const sizes = Array.from(c._lost.values(), ({ size }) => size);
    let excess = sizes.reduce((sum, size) => sum + size, 0) - LOST_IN_ALL;
    if (excess <= 0) return;
    const [peer, ids] = [...c._lost].reduce((most, list) => (list[1].size > most[1].size ? list : most));
    for (const msgId of [...ids]) if (excess-- > 0) drop(peer, msgId);
  }

  /** What has come since needs no question. */
  function dropFound(peer: string): void {
    const lost = c._lost.get(peer);
    if (!lost) return;
    for (const key of c._seenSet) {
      const [msgId = '', ...rest] = key.split('|');
      if (lost.has(msgId) && rest.at(-1) === peer) drop(peer, msgId);
    }
  }

  async function renewEpochKeys(peer: string, devices: readonly Device[]): Promise<void> {
    c.epoch.rotate(true);
    const capable = devices.filter((device) => c.epoch.canRead([device]));
    if (capable.length === 0) return;
    await c.epoch.shareTo(peer, capable, { force: true });
    await c.epoch.request(peer, 'all', true);
  }

  const lastAsked = (peer: string, msgId: string): { at: number; times: number } =>
    asked.get(`${peer}|${msgId}`) ?? { at: 0, times: 0 };

  const isDue = ({ at }: { at: number }): boolean => !isRecent(at, ASK_AGAIN_MS);

  return {
    async resetPeerSessions(peer) {
      if (!peer || peer === c.userId) return false;
      const devices = await c.deviceList(peer, { maxAgeMs: 0 });
      dropPeerSessions(c, peer, devices);
      await renewEpochKeys(peer, devices).catch(() => {});
      await ping(c, peer).catch(() => {});
      c.delivery.emit({ kind: 'resend', peer });
      return true;
    },

    repair: {
      renewedAt: new Map(),

      noteLost(peerId, msgId) {
        const ids = c._lost.get(peerId) ?? new Set();
        c._lost.set(peerId, ids.add(msgId));
        const [oldest] = ids;
        if (ids.size > LOST_MAX && oldest !== undefined) drop(peerId, oldest);
        // Counting all takes a while when strangers send much.
        if (++noted % COUNT_EVERY === 0) makeRoom();
        askAgainLater(peerId);
      },

      takeLost(peerId) {
        dropFound(peerId);
        const last = (msgId: string) => lastAsked(peerId, msgId);
        const due = [...(c._lost.get(peerId) ?? [])].filter((msgId) => isDue(last(msgId)));
        // The newest first, and none twice before all have been asked for.
        return due.sort((a, b) => last(b).times - last(a).times).slice(-WANT_MAX);
      },

      forgetLost(peerId, msgIds) {
        for (const msgId of msgIds) {
          const last = lastAsked(peerId, msgId);
          // Several questions that were on their way together count as one.
          if (!isDue(last)) continue;
          const times = last.times + 1;
          if (times >= MAX_ASKS) drop(peerId, msgId);
          else asked.set(`${peerId}|${msgId}`, { at: Date.now(), times });
        }
      },

      renewSession(peer, deviceId, roomId) {
        if (roomId || !peer || peer === c.userId) return;
        // A backlog full of old failures must not set off a storm of handshakes.
        if (c.delivery.isCaughtUp === false)
          deferred.set(c.messages.addressOf(peer, deviceId), { peer, deviceId });
        else c.repair.renewNow(peer, deviceId);
      },

      renewNow(peer, deviceId) {
        const addr = c.messages.addressOf(peer, deviceId);
        if (isRecent(c.repair.renewedAt.get(addr) ?? 0, REPAIR_EVERY_MS)) return;
        c.repair.renewedAt.set(addr, Date.now());
        dropSession(c, addr);
        // The next unreadable envelope tries again.
        rebuild(peer).catch(() => {});
      },

      renewDeferred() {
        const waiting = [...deferred.values()];
        deferred.clear();
        const repaired = new Set<string>();
        for (const { peer, deviceId } of waiting) {
          if (repaired.has(peer)) continue;
          repaired.add(peer);
          c.repair.renewNow(peer, deviceId);
        }
        // Left over from when the sender could not be asked. Its sessions may be good again, so they stay.
        for (const peer of [...c._lost.keys()]) {
          if (!repaired.has(peer) && c.repair.takeLost(peer).length > 0) rebuild(peer).catch(() => {});
        }
      },
    },
  } satisfies Partial<RepairMembers> & { repair: Partial<SessionRepair> };
}
