/** Other homeservers that this one has to do with. */
import type { StoreCore } from '../database/core.ts';
import { PEER_DOMAIN } from '../database/record-fields.ts';
import { raw, sql } from '../database/sql.ts';

const PREFIX = 'fedkey:';

export const knownDomainOps = (core: StoreCore) => ({
  /**
   * First those to which most users of `own` have written, then those met earliest: strangers can bring as many domains
   * as they like, but neither of these.
   */
  closestDomains(own: string, limit: number): string[] {
    // Nearly all rows are of letters to our own users: these are passed over.
    const writtenTo = (other: '<' | '>') =>
      sql`SELECT * FROM (SELECT ${raw(PEER_DOMAIN)} AS domain, count(DISTINCT userId) AS writers FROM peers
         WHERE ${raw(PEER_DOMAIN)} ${raw(other)} ${own} GROUP BY ${raw(PEER_DOMAIN)})`;
    const written = core._texts`${writtenTo('<')} UNION ALL ${writtenTo('>')} ORDER BY writers DESC LIMIT ${limit}`;
    const met = core._texts`SELECT substr(k, ${PREFIX.length + 1}) AS domain FROM meta WHERE k > ${PREFIX}
      AND k < 'fedkey;' ORDER BY rowid LIMIT ${limit}`;
    return [...new Set([...written, ...met])].slice(0, limit);
  },
});
