/** Other homeservers that this one has to do with. */
import type { StoreCore } from '../database/core.ts';
import { PEER_DOMAIN } from '../database/record-fields.ts';

const PREFIX = 'fedkey:';

export const knownDomainOps = (core: StoreCore) => ({
  /**
   * First those to which most users of `own` have written, then those met earliest: strangers can bring as many domains
   * as they like, but neither of these.
   */
  closestDomains(own: string, limit: number): string[] {
    // Nearly all rows are of letters to our own users: these are passed over.
    const writtenTo = (other: '<' | '>') =>
      `SELECT * FROM (SELECT ${PEER_DOMAIN} AS domain, count(DISTINCT userId) AS writers FROM peers
         WHERE ${PEER_DOMAIN} ${other} ?1 GROUP BY ${PEER_DOMAIN})`;
    const written = core
      ._p(`${writtenTo('<')} UNION ALL ${writtenTo('>')} ORDER BY writers DESC LIMIT ?2`)
      .all(own, limit);
    const met = core._all`SELECT substr(k, ${PREFIX.length + 1}) AS domain FROM meta WHERE k > ${PREFIX}
      AND k < 'fedkey;' ORDER BY rowid LIMIT ${limit}`;
    return [...new Set([...written, ...met].map(({ domain }) => String(domain)))].slice(0, limit);
  },
});
