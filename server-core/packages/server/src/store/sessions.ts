/** Login tokens, kept only as hashes. */
import { BoundedMap, type Row } from '@tarvesk/platform';
import { tokHash } from '../accounts/index.ts';
import { watchChanges } from './change-watch.ts';
import { num, type StoreCore, textOrNull } from './core.ts';

export interface TokenRecord {
  userId: string;
  createdAt: number;
  /** The device that this login published; null while it has published none. */
  deviceId: string | null;
}

const MAX_TOKEN_LENGTH = 200;
const MAX_KNOWN = 20_000;

/** A stored form must never work as a token itself: a copy of the database would then hold every login. */
const isStoredForm = (token: string): boolean => token.startsWith('h:');

export const sessionOps = (core: StoreCore) => {
  /** Every request asks for its login, and logins hardly ever change. */
  const known = new BoundedMap<string, Row>({ max: MAX_KNOWN });
  watchChanges(core, 'logins_changed', ['tokens', 'devices'], () => known.clear());

  /** `revoked` is that of the device which the login published. */
  const readRow = (key: string) =>
    core
      ._p(
        `SELECT token, userId, createdAt, deviceId, (
           SELECT revoked FROM devices WHERE userId = tokens.userId AND deviceId = tokens.deviceId
         ) AS revoked FROM tokens WHERE token = ?`,
      )
      .get(key);

  function rowOf(key: string): Row | undefined {
    const held = known.get(key);
    if (held) return held;
    const row = readRow(key);
    // What a running transaction shows may still be taken back.
    if (row && !core.database.db.isTransaction) known.set(key, row);
    return row;
  }

  const deleteRow = (key: string): void => {
    core._p('DELETE FROM tokens WHERE token = ?').run(key);
  };

  /** A row that an older version wrote in the clear, rewritten as its hash on the way. */
  function plainRowOf(token: string) {
    if (isStoredForm(token)) return undefined;
    const row = rowOf(token);
    if (!row) return undefined;
    try {
      core._p('UPDATE OR REPLACE tokens SET token = ? WHERE token = ?').run(tokHash(token), token);
    } catch {
      // The login is valid all the same; the next use tries again.
    }
    return row;
  }

  return {
    putToken(token: string, userId: string): void {
      core
        ._p('REPLACE INTO tokens (token, userId, createdAt, deviceId) VALUES (?, ?, ?, NULL)')
        .run(tokHash(token), userId, core.now());
    },

    bindTokenDevice(token: string, deviceId: string): boolean {
      if (!token || !deviceId) return false;
      const { changes } = core
        ._p('UPDATE tokens SET deviceId = ? WHERE token = ? AND deviceId IS NOT ?')
        .run(deviceId, tokHash(token), deviceId);
      return Number(changes) > 0;
    },

    getToken(token: unknown): TokenRecord | null {
      if (typeof token !== 'string' || !token || token.length > MAX_TOKEN_LENGTH) return null;
      const hash = tokHash(token);
      const row = rowOf(hash) ?? plainRowOf(token);
      if (!row) return null;

      if (row.revoked === 1) {
        deleteRow(hash);
        deleteRow(String(row.token));
        return null;
      }
      return {
        userId: String(row.userId),
        createdAt: num(row.createdAt),
        deviceId: textOrNull(row.deviceId),
      };
    },

    /** Whether a login is still valid, by the stored form of its token: what an open socket keeps of it. */
    isLoginAlive(tokenHash: string): boolean {
      const row = rowOf(tokenHash);
      return row !== undefined && row.revoked !== 1;
    },

    /** Ends every login of the user but the one that `keepToken` names. */
    revokeTokens(userId: string, keepToken?: string | null): number {
      const { changes } = core
        ._p('DELETE FROM tokens WHERE userId = ? AND token IS NOT ?')
        .run(userId, keepToken ? tokHash(keepToken) : null);
      return Number(changes);
    },

    deleteToken(token: string): void {
      deleteRow(tokHash(token));
      if (!isStoredForm(token)) deleteRow(token);
    },
  };
};
