/** Other homeservers that this one has met. */
import type { StoreCore } from '../database/core.ts';

const PREFIX = 'fedkey:';

export const knownDomainOps = (core: StoreCore) => ({
  knownDomains: (limit: number): string[] =>
    core
      ._p('SELECT substr(k, ?2) AS domain FROM meta WHERE k > ?1 AND k < ?3 LIMIT ?4')
      .all(PREFIX, PREFIX.length + 1, 'fedkey;', limit)
      .map(({ domain }) => String(domain)),
});
