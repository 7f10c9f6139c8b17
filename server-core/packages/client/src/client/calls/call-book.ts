/**
 * Judges the signals of calls before the host sees them. Signals are messages: they may come hours late, out of order, from
 * another device than the one that took the call, or from somebody who has no part in it.
 */
import { AppError, BoundedMap } from '@tarvesk/basics';
import { fieldsOf, nonEmpty, numberOr } from '@tarvesk/wire';
import type { ClientEvent, EventOf } from '../types/events.ts';
import type { HeldCall } from './held-call.ts';

/** How long host apps let a call ring before they hang up. An offer that the homeserver has stored for longer is late. */
const RINGING_MS = 60_000;
/** How long a call by this device can cross one by the peer: while it rings, and some seconds more for its set-up. */
const CROSSING_MS = RINGING_MS + 5000;
/**
 * An offer is late when its caller has dated it further back than this. It is ten minutes, since clocks of devices are wrong.
 */
const WRITTEN_MS = 600_000;
/** How long the end of a call is remembered. It may arrive before the call's offer. */
const ENDED_MS = 600_000;
const MAX_ENDED = 1000;
const MAX_HELD = 100;

export interface CallBookOptions {
  readonly me: () => { userId: string; deviceId: string | null };
  /** The homeserver's clock, by which stored messages are dated. */
  readonly serverNow: () => number;
  hangUp(call: Pick<HeldCall, 'peer' | 'callId'>): void;
}

export interface CallBook {
  hold(call: HeldCall): void;
  /** Forgets a call that this device failed to take. The call goes on ringing. */
  release(call: HeldCall): void;
  /** Notes that a call is over, and ends its leg on this device. */
  close(peer: string, callId: string): void;
  isOver(peer: string, callId: string): boolean;
  judge(event: ClientEvent): void;
}

export const callOver = (): Error => new AppError('Звонок уже завершён', { code: 'call-over' });

export function callBook({ me, serverNow, hangUp }: CallBookOptions): CallBook {
  const held = new BoundedMap<string, HeldCall>({ max: MAX_HELD });
  /** Calls that are over, and whether this device was the caller. */
  const ended = new BoundedMap<string, boolean>({ max: MAX_ENDED, ttlMs: ENDED_MS });
  /** Calls that the host app was never told of. */
  const unseen = new BoundedMap<string, true>({ max: MAX_ENDED, ttlMs: ENDED_MS });
  const keyOf = (peer: string, callId: string): string => `${peer}|${callId}`;

  function close(peer: string, callId: string, reason = callOver()): void {
    const key = keyOf(peer, callId);
    const named = held.get(callId);
    const call = named?.peer === peer ? named : null;
    ended.set(key, call?.isOwn ?? ended.get(key) ?? false);
    if (!call) return;
    held.delete(callId);
    call.end(reason);
  }

  const isOver = (peer: string, callId: string): boolean => ended.has(keyOf(peer, callId));

  function isLate({ at, call }: EventOf<'call'>, peer: string, callId: string): boolean {
    if (isOver(peer, callId)) return true;
    if (at && serverNow() - at > RINGING_MS) return true;
    const ts = numberOr(call.ts, 0);
    return ts > 0 && serverNow() - ts > WRITTEN_MS;
  }

  const unansweredTo = (peer: string): HeldCall | undefined =>
    [...held.values()].find(
      (call) =>
        call.isOwn &&
        call.peer === peer &&
        call.answeredBy === undefined &&
        !call.isGivenUp &&
        performance.now() - call.since < CROSSING_MS,
    );

  /** When two users call each other at the same time, the call by the user with the smaller id stands. */
  function cross(event: EventOf<'call'>, own: HeldCall, callId: string): void {
    if (own.wasOffered && me().userId < own.peer) {
      unseen.set(keyOf(own.peer, callId), true);
      event._ignore = true;
      return;
    }
    event.crossed = own.callId;
    close(own.peer, own.callId, new AppError('Собеседник уже звонит вам', { code: 'call-crossed' }));
    if (own.isUp) hangUp(own);
  }

  function judgeOffer(event: EventOf<'call'>, peer: string, callId: string): void {
    if (isLate(event, peer, callId)) {
      event.late = true;
      return;
    }
    const own = unansweredTo(peer);
    if (own) cross(event, own, callId);
  }

  function judgeAnswer(event: EventOf<'call'>, peer: string, callId: string, device: string | null): void {
    // The peer has answered at the very moment when this device ended its call, and has to hear of the end.
    if (ended.get(keyOf(peer, callId))) hangUp({ peer, callId });
    const call = heldOf(event);
    if (!call?.isOwn) return;
    if (!call.isUp) {
      call.early.push({ ...event });
      call.answered.resolve({ delivered: true, queued: false });
      event._ignore = true;
      return;
    }
    const { answeredBy } = call;
    // Two devices of the peer may answer at once. The one with the smaller id keeps the call, and both of them know
    // that rule.
    const isTaken = answeredBy === undefined || (device && answeredBy && device <= answeredBy);
    if (isTaken) call.answeredBy = device;
    if (answeredBy !== undefined) event._ignore = true;
  }

  function judgeHangup(event: EventOf<'call'>, peer: string, callId: string, device: string | null): void {
    const call = heldOf(event);
    // When one device of the peer has taken the call, another one that stops ringing must not end it.
    const isOfOther = call?.answeredBy && device && device !== call.answeredBy;
    if (isOfOther || unseen.has(keyOf(peer, callId))) {
      event._ignore = true;
      return;
    }
    close(peer, callId);
  }

  const heldOf = ({ call }: EventOf<'call'>): HeldCall | undefined => held.get(nonEmpty(call.callId) ?? '');

  function judgeSignal(event: EventOf<'call'>): void {
    const { from: peer, fromDevice = null } = event;
    const { event: signal, callId } = fieldsOf(event.call);
    const id = nonEmpty(callId);
    if (!peer || !id) return;
    const call = heldOf(event);
    if (call && call.peer !== peer) {
      event._ignore = true;
      return;
    }
    if (signal === 'offer') judgeOffer(event, peer, id);
    if (signal === 'answer') judgeAnswer(event, peer, id, fromDevice);
    if (signal === 'hangup') judgeHangup(event, peer, id, fromDevice);
  }

  /** Judges the news that another device of the user has taken or declined a call. */
  function judgeTaken(event: EventOf<'call-taken'>): void {
    const { peer, callId, how, fromDevice } = event;
    if (!peer || !callId) return;
    const isOurs = how === 'decline' || (me().deviceId ?? '') < (fromDevice ?? '');
    if (isOurs && held.get(callId)?.peer === peer) event._ignore = true;
    else close(peer, callId);
  }

  return {
    hold: (call) => void held.set(call.callId, call),
    release(call) {
      if (held.get(call.callId) === call) held.delete(call.callId);
    },
    close,
    isOver,
    judge(event) {
      if (event._ignore) return;
      if (event.kind === 'call') judgeSignal(event);
      if (event.kind === 'call-taken') judgeTaken(event);
    },
  };
}
