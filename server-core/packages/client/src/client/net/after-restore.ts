/** A homeserver that was restored from an older copy has forgotten what the user took back since: this device says it again. */
import { CLIENT, fieldsOf, homeOf, isFields, listOf, numberOr, textOr } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { UnsentRequest } from './outbox.ts';
import type { Net } from './types.ts';

/** Once more, they change nothing. */
const TAKE_BACK: ReadonlySet<string> = new Set([`${CLIENT}schedule/cancel`, `${CLIENT}messages/delete`]);
const ROLE = `${CLIENT}rooms/role`;
/** Each costs a hundred bytes in every saved state. */
const MAX = 500;

/** `at`: by the homeserver's clock. */
export type TakenBack = Pick<UnsentRequest, 'path' | 'body'> & { readonly at: number };

export function afterRestore(c: Client): Pick<Net, 'noteDone' | 'sayAgain'> {
  /** Times of auto-delete of which the homeserver has an older form, or none. */
  async function newerPeriods(isUndone: (said: { at: number }) => boolean): Promise<UnsentRequest[]> {
    const { retention } = await c._get(`${CLIENT}dm-retention`);
    const stored = new Map(
      listOf(retention)
        .filter(isFields)
        .map(({ peer, at }) => [peer, numberOr(at, 0)]),
    );
    return Object.entries(c.dmRetention)
      .filter(([peer, period]) => isUndone(period) && period.at > (stored.get(peer) ?? 0))
      .filter(([peer, { owner }]) => owner !== peer)
      .map(([peer, { ttl }]) => ({ path: `${CLIENT}conversation/retention`, body: { peer, ttl } }));
  }

  return {
    noteDone(path, body) {
      // The homes of other rooms were not restored.
      const isRole = path === ROLE && homeOf(textOr(fieldsOf(body).roomId, '')) === homeOf(c.userId);
      if (!isRole && !TAKE_BACK.has(path)) return;
      c.takenBack = [...c.takenBack, { path, body, at: c.net.serverNow() }].slice(-MAX);
      c.delivery.track({});
    },

    async sayAgain(restores) {
      const gaps = listOf(restores).map((gap) => listOf(gap).map((time) => numberOr(time, 0)));
      const last = gaps.at(-1)?.[1] ?? 0;
      if (last === c.restoredAt) return;
      const isUndone = ({ at }: { at: number }): boolean =>
        gaps.some(([from = 0, until = 0]) => at > from && at < until);
      const periods = await newerPeriods(isUndone);
      const requests = c.takenBack.filter(isUndone);
      // They are noted anew when they are answered.
      c.takenBack = c.takenBack.filter((request) => !isUndone(request));
      await c.net.outbox.add(...requests.map(({ path, body }) => ({ path, body })), ...periods);
      for (const [peer, mark] of c.purged) if (isUndone(mark)) await c.scanPurgeLeftovers(peer);
      c.restoredAt = last;
      c.delivery.track({});
    },
  };
}
