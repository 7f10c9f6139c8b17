/**
 * What the sign-in provider for websites stores: websites, requests, codes and permissions. Only the provider knows
 * what they mean.
 */
import type { Row } from '@tarvesk/platform';
import { num, readJson, type StoreCore, textOrNull } from '../database/core.ts';
import { OAUTH_CLIENT } from '../database/schema.ts';
import { raw, sql } from '../database/sql.ts';

type OauthObject = Record<string, unknown> & { _owner: string | null; _at: number };

const toObject = (row: Row): OauthObject => ({
  ...readJson<object>(row.data, {}),
  _owner: textOrNull(row.owner),
  _at: num(row.at),
});

const ofOwner = (owner?: string) => (owner ? sql`AND owner = ${owner}` : raw(''));

export const oauthObjectOps = (core: StoreCore) => ({
  oauthPut(kind: string, id: string, data?: object | null, owner: string | null = null): void {
    core._run`REPLACE INTO oauth (kind, id, owner, data, at)
      VALUES (${kind}, ${id}, ${owner}, ${JSON.stringify(data ?? {})}, ${core.now()})`;
  },

  oauthGet(kind: string, id: string): OauthObject | null {
    const row = core._get`SELECT owner, data, at FROM oauth WHERE kind = ${kind} AND id = ${id}`;
    return row ? toObject(row) : null;
  },

  oauthDel: (kind: string, id: string): number =>
    core._run`DELETE FROM oauth WHERE kind = ${kind} AND id = ${id}`,

  /** All objects of a kind. The one that was written last comes first. */
  oauthList(kind: string, owner?: string | null): (OauthObject & { id: string })[] {
    const rows = owner
      ? core._all`SELECT id, owner, data, at FROM oauth WHERE kind = ${kind} AND owner = ${owner}
        ORDER BY at DESC, rowid DESC`
      : core._all`SELECT id, owner, data, at FROM oauth WHERE kind = ${kind} ORDER BY at DESC, rowid DESC`;
    return rows.map((row) => ({ ...toObject(row), id: String(row.id) }));
  },

  /** Deletes all objects of one website, for one user or for all. Gives their number. */
  oauthDelOfClient(kind: string, clientId: string, owner?: string): number {
    return core._run`DELETE FROM oauth
      WHERE kind = ${kind} AND (${raw(OAUTH_CLIENT)}) = ${clientId} ${ofOwner(owner)}`;
  },

  /** Signs the user out of all websites. The list of websites stays. */
  endSiteLogins: (userId: string): number =>
    core._run`DELETE FROM oauth WHERE kind IN ('req', 'code', 'atok', 'rtok') AND owner = ${userId}`,

  /** Deletes the user's own logins to websites. Websites that the user has registered stay, for their visitors. */
  endSignIns: (userId: string): number =>
    core._run`DELETE FROM oauth WHERE kind IN ('req', 'code', 'atok', 'rtok', 'grant', 'pend') AND owner = ${userId}`,

  oauthPrune: (kind: string, olderThanMs: number): number =>
    core._run`DELETE FROM oauth WHERE kind = ${kind} AND at < ${core.now() - olderThanMs}`,
});
