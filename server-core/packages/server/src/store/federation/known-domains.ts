/** The other homeservers that users of this one deal with. */
import type { StoreCore } from '../database/core.ts';
import { PEER_DOMAIN } from '../database/record-fields.ts';
import { raw, sql } from '../database/sql.ts';

const PREFIX = 'fedkey:';

export const knownDomainOps = (core: StoreCore) => ({
  /**
   * The domains to which most users here have written, then those that were known first. Strangers can invent domains,
   * but can't bring one to the front.
   */
  closestDomains(own: string, limit: number): string[] {
    // Nearly all rows are of people here who write to each other. Two ranges of the index leave them out.
    const writtenTo = (other: '<' | '>') =>
      sql`SELECT * FROM (SELECT ${raw(PEER_DOMAIN)} AS domain, count(DISTINCT userId) AS writers FROM peers
         WHERE ${raw(PEER_DOMAIN)} ${raw(other)} ${own} GROUP BY ${raw(PEER_DOMAIN)})`;
    const written = core._texts`${writtenTo('<')} UNION ALL ${writtenTo('>')} ORDER BY writers DESC LIMIT ${limit}`;
    const met = core._texts`SELECT substr(k, ${PREFIX.length + 1}) AS domain FROM meta WHERE k > ${PREFIX}
      AND k < 'fedkey;' ORDER BY rowid LIMIT ${limit}`;
    return [...new Set([...written, ...met])].slice(0, limit);
  },
});
