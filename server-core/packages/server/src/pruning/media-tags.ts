/** To whom a stored file belongs, and so how long it stays. */
import type { Rules } from '../rules.ts';
import type { Store } from '../store/index.ts';
import type { Periods } from './periods.ts';

interface MediaTagNeeds {
  store: Pick<Store, 'dmRetention'>;
  rules: Pick<Rules, 'isLocal'>;
  periods: Periods;
}

export interface MediaTags {
  /** The seconds after which a direct chat's files go; infinite where they stay. */
  dmMediaTtl(pair: readonly [string, string]): number;
}

export const createMediaTags = ({ store, rules, periods }: MediaTagNeeds): MediaTags => ({
  dmMediaTtl([a, b]) {
    const [owner, peer] = rules.isLocal(a) ? [a, b] : [b, a];
    return periods.secondsOf(store.dmRetention(owner, peer)?.ttl);
  },
});
