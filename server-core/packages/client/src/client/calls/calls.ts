/** Sets calls up and ends them. The media leg stands in `leg/` and knows nothing of the client. */
import { bytesToHex, hexToBytes, randomBytes, randomHex } from '@tarvesk/crypto/bytes';
import { REFLECTOR_PORT } from '@tarvesk/transport';
import { after } from '../../util/timers.ts';
import { isOut, notSent } from '../messages/send.ts';
import type { SendResult } from '../messages/types.ts';
import type { Client } from '../types/client.ts';
import { callBook, callOver } from './call-book.ts';
import { HeldCall } from './held-call.ts';
import { Call } from './leg/call.ts';
import type { CallOptions, UdpSettings } from './leg/types.ts';
import { readOffer, writeOffer } from './offer.ts';
import { callRelays } from './relays.ts';
import { sendSurely } from './sure-sending.ts';
import type { CallMembers, CallSetup, Calls } from './types.ts';

export function calls(c: Client): CallMembers & { calls: Calls } {
  const meeting = callRelays(c);
  const book = callBook({
    me: () => c,
    serverNow: () => c.net.serverNow(),
    hangUp: ({ peer, callId }) => void c.hangupCall(peer, callId).catch(() => {}),
  });

  function signal(peer: string, callId: string, event: 'answer' | 'hangup', isWanted?: () => boolean) {
    const inner = { t: 'call' as const, event, callId, msgId: randomHex(8) };
    return sendSurely((): Promise<SendResult> => c.messages.sendObject(peer, inner), isWanted);
  }

  const answer = (held: HeldCall) =>
    signal(held.peer, held.callId, 'answer', () => !held.hasEnded && !book.isOver(held.peer, held.callId));

  function newLeg(
    { onMedia, onRaw, onCtrl, onPath, log }: CallSetup,
    call: Pick<CallOptions, 'callId' | 'mediaKey' | 'relays' | 'ticket'>,
    udp: UdpSettings | null,
  ): Call {
    const { relayPsk, coverName } = c;
    return new Call({
      ...call,
      onMedia,
      onRaw,
      onCtrl,
      log,
      relayPsk,
      coverName,
      udp: udp && { ...udp, onPath, log },
    });
  }

  /**
   * Chooses the reflector nearest to this device, which tells it its own address. The UDP relay stays the caller's,
   * since both legs meet there.
   */
  async function meetingPoint(offered: UdpSettings | null): Promise<UdpSettings | null> {
    if (!offered) return null;
    const own = await c.calls.fastestUdp(c.calls.udpSettings()).catch(() => null);
    return own
      ? { ...offered, reflect: own.reflect, reflectPort: own.reflectPort ?? REFLECTOR_PORT }
      : offered;
  }

  return {
    ...meeting,
    calls: { ...meeting.calls, judge: book.judge },

    async startCall(peer, options = {}) {
      const callId = randomHex(8);
      const mediaKey = randomBytes(32);
      const held = new HeldCall({ peer, callId, isOwn: true });
      let sending: Promise<SendResult> | null = null;
      book.hold(held);
      try {
        return await held.setUp(options.signal, async () => {
          const relays = c.calls.relays();
          const ticket = await held.step(c.relayTicket(callId));
          const udp = options.udp ? await held.step(c.calls.fastestUdp(c.calls.udpSettings())) : null;
          const call = await held.join(newLeg(options, { callId, mediaKey, relays, ticket }, udp));
          // The relay that the caller has reached comes first: the callee tries them in this order, and both have to meet.
          const reached = [...new Set([call.relayUsed ?? '', ...relays])].filter(Boolean);
          const offer = {
            callId,
            mediaKey: bytesToHex(mediaKey),
            relays: reached,
            relayTicket: ticket,
            media: options.video ? ('video' as const) : ('audio' as const),
            udp,
          };
          held.wasOffered = true;
          sending = c.messages.sendObject(peer, writeOffer(offer, c.nowMs()));
          // An answer by the peer is proof enough: on a bad line it may come before the homeserver has confirmed the offer.
          const { delivered, queued } = await held.step(Promise.race([sending, held.answered.promise]));
          if (!delivered && !queued) book.release(held);
          // Early answers are given only now, when the host app knows the call that they belong to.
          after(0, () => {
            for (const answer of held.early) c.delivery.emit(answer);
          });
          return { call, callId, delivered, queued };
        });
      } catch (error) {
        book.close(peer, callId);
        // The hang-up waits for the offer, which may still be on its way. If the offer came later, the peer would ring.
        const hangUp = () => c.hangupCall(peer, callId);
        void (sending as Promise<SendResult> | null)?.then(hangUp, hangUp).catch(() => {});
        throw error;
      }
    },

    async acceptCall(peer, offer, options = {}) {
      const { callId, mediaKey, relays, relayTicket: ticket, udp: offered } = readOffer(offer);
      if (book.isOver(peer, callId)) throw callOver();
      const held = new HeldCall({ peer, callId, isOwn: false });
      book.hold(held);
      try {
        return await held.setUp(options.signal, async () => {
          const udp = options.udp ? await held.step(meetingPoint(offered)) : null;
          const leg = newLeg(options, { callId, mediaKey: hexToBytes(mediaKey), relays, ticket }, udp);
          const call = await held.join(leg);
          const result = await held.step(answer(held));
          if (!isOut(result)) throw notSent(result);
          return call;
        });
      } catch (error) {
        // The call is released and not closed, so that the user can try again to take it.
        book.release(held);
        throw error;
      }
    },

    async callOffer(peer, { callId, mediaKey, media = 'audio', udp: isUdpOn = false }) {
      const relays = c.calls.relays();
      const ticket = await c.relayTicket(callId);
      const udp = isUdpOn ? c.calls.udpSettings() : null;
      const held = new HeldCall({ peer, callId, isOwn: true });
      held.wasOffered = true;
      held.isUp = true;
      book.hold(held);
      const offer = writeOffer({ callId, mediaKey, relays, relayTicket: ticket, media, udp }, c.nowMs());
      const { delivered, queued } = await c.messages.sendObject(peer, offer);
      // An offer that reached nobody is forgotten, or the peer's next call would pass for one that crosses it.
      if (!delivered && !queued) book.release(held);
      return { ticket, udp, delivered, queued };
    },

    callAnswer(peer, callId) {
      const held = new HeldCall({ peer, callId, isOwn: false });
      held.isUp = true;
      book.hold(held);
      return answer(held);
    },

    hangupCall(peer, callId) {
      book.close(peer, callId);
      return signal(peer, callId, 'hangup');
    },

    async callTaken(peer, callId, how = 'answer') {
      if (how === 'decline') book.close(peer, callId);
      await c.sync.broadcast({ t: 'call-taken', peer, callId, how }, c.sync.spOf(peer));
    },
  };
}
