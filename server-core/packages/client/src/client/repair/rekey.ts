/** Signals that ask a peer to start new sessions. They travel in clear, so only their signature protects them. */
import { pgpSign, pgpVerify, utf8 } from '@tarvesk/crypto';
import { textOr } from '@tarvesk/wire';
import { after } from '../../util/timers.ts';
import { addressed, postEnvelope } from '../net/post-envelope.ts';
import type { Client } from '../types/client.ts';
import type { Envelope } from '../types/envelope.ts';
import { dropPeerSessions } from './rebuild.ts';
import type { SessionRepair } from './types.ts';

const RK_WINDOW_MS = 600_000;
const ANSWER_EVERY_MS = 15_000;
const ANSWER_MAX = 100;
const WAITING_MAX = 500;

const signedText = (from: string, to: string, ts: number): Uint8Array =>
  utf8(`tarvesk/rekey|${from}|${to}|${ts}`);

export function rekeySignals(c: Client) {
  /** By peer, the time and signature of the last signal. They are checked when it is answered. */
  const noted = new Map<string, { ts: number; sig: string | null }>();
  const acceptedTs = new Map<string, number>();
  /**
   * By peer, the ids of messages that it wants once more. While the peer is being answered, and for 15 seconds after that,
   * further ids wait here.
   */
  const wanted = new Map<string, Set<string>>();

  async function signature(peer: string): Promise<Pick<Envelope, 'rkTs' | 'rkSig'>> {
    const rkTs = c.nowMs();
    const key = c.identity?.pgp.privateKey;
    return key ? { rkTs, rkSig: await pgpSign(key, signedText(c.userId, peer, rkTs)) } : {};
  }

  /** Has the host send the wanted messages again, a hundred at a time. The rest follows later. */
  function resendWanted(peer: string): void {
    const waiting = [...(wanted.get(peer) ?? [])];
    wanted.set(peer, new Set(waiting.slice(ANSWER_MAX)));
    c.delivery.emit({ kind: 'resend', peer, msgIds: waiting.slice(0, ANSWER_MAX) });
  }

  async function answer(peer: string): Promise<void> {
    const devices = await c.net.askHomeOf(peer, () => c.deviceList(peer, { maxAgeMs: 0 }));
    if (!(await c.repair.isSignalGenuine(peer, devices))) {
      wanted.set(peer, new Set());
      c.delivery.emit({ kind: 'rekey-rejected', peer });
      return;
    }
    dropPeerSessions(c, peer, devices);
    await c.repair.ask(peer, true).catch(() => {});
    resendWanted(peer);
  }

  async function answerAndRest(peer: string, work: (peer: string) => unknown): Promise<void> {
    try {
      await work(peer);
    } finally {
      after(ANSWER_EVERY_MS, () => {
        if (!wanted.get(peer)?.size) return wanted.delete(peer);
        // When the last signal has been obeyed, only the rest of the wanted messages is left to send. Otherwise a newer signal
        // has come.
        const isObeyed = noted.get(peer)?.ts === acceptedTs.get(peer);
        return answerAndRest(peer, isObeyed ? resendWanted : answer);
      });
    }
  }

  return {
    async requestRekey(peer, want = []) {
      const devices = await c.deviceList(peer, { maxAgeMs: 0 });
      const signal: Envelope = {
        ...addressed(c, peer),
        rekey: true,
        ...(want.length > 0 && { want }),
        ...(await signature(peer).catch(() => ({}))),
      };
      const copies = devices.map(({ deviceId }) => ({ ...signal, toDevice: deviceId }));
      const posts = await Promise.allSettled(
        (copies.length > 0 ? copies : [signal]).map((copy) => postEnvelope(c, copy)),
      );
      return posts.some(({ status }) => status === 'fulfilled');
    },

    noteSignal({ from, rkTs, rkSig }) {
      noted.set(from, { ts: Number(rkTs) || 0, sig: textOr(rkSig, null) });
    },

    async isSignalGenuine(peer, devices) {
      const { ts, sig } = noted.get(peer) ?? { ts: 0, sig: null };
      if (!sig || Math.abs(c.nowMs() - ts) > RK_WINDOW_MS) return false;
      if (ts <= (acceptedTs.get(peer) ?? 0)) return false;
      try {
        const { pgpPublicKey } = devices[0]?.bundle ?? (await c.fetchBundle(peer));
        if (!(await pgpVerify(pgpPublicKey, signedText(peer, c.userId, ts), sig))) return false;
      } catch {
        // No signature can be checked without the peer's key, so the signal isn't obeyed.
        return false;
      }
      acceptedTs.set(peer, ts);
      return true;
    },

    async answerRekey(peer, want = []) {
      if (!peer || peer === c.userId) return;
      const isResting = wanted.has(peer);
      const waiting = new Set([...(wanted.get(peer) ?? []), ...want]);
      wanted.set(peer, new Set([...waiting].slice(-WAITING_MAX)));
      if (!isResting) await answerAndRest(peer, answer);
    },
  } satisfies Partial<SessionRepair>;
}
