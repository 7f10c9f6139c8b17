/** The inbox polls beside the live link: slow always, fast while the link is down, at once when rows are missing. */
import { repeat } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { RealtimeMembers } from './types.ts';

const SAFETY_MS = 15_000;
const FAST_MS = 1500;

type Needs = Pick<
  Client,
  '_drainOnce' | '_kickDrain' | '_onEvent' | '_poll' | '_rtStop' | '_safety' | 'position'
>;
type PollsApi = Pick<
  RealtimeMembers,
  '_startSafetyPoll' | '_startPolling' | '_stopFastPoll' | '_kickDrain' | '_leaveToInbox'
>;

export const polls = (c: Needs): PollsApi => ({
  _startSafetyPoll() {
    if (!c._rtStop) c._safety ??= repeat(SAFETY_MS, () => c._drainOnce(), { keepAlive: true });
  },

  _startPolling(onEvent) {
    if (onEvent) c._onEvent = onEvent;
    if (!c._rtStop) c._poll ??= repeat(FAST_MS, () => c._drainOnce(), { keepAlive: true });
  },

  _stopFastPoll() {
    c._poll?.stop();
    c._poll = null;
  },

  _kickDrain() {
    void c._drainOnce();
  },

  _leaveToInbox() {
    c.position.leaveToInbox();
    c._kickDrain();
  },
});
