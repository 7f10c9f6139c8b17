/** Brings room keys to their readers: wraps them for each, and has the room's homeserver keep the wraps, which it can't open. */
import { AppError, errorMessage, inChunks, inParallel } from '@tarvesk/basics';
import { homeOf, MAX_PEER_STATES, numberOr } from '@tarvesk/wire';
import { pause } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import { type Circle, type KeyGrant, keyInLog } from './circle.ts';
import { NO_IDENTITY } from './wraps.ts';

const WORKERS = 8;
/** So many wrapped keys go into one request. The homeserver takes 1000 at most. */
export const GRANTS_AT_ONCE = 500;

/**
 * Account keys of readers are asked for again after this time. A reader who has new ones by then can't open the wrap, and asks for
 * the key.
 */
const RECENT_MS = 600_000;
/**
 * So long the next text waits until readers at silent homeservers have the key. Without a wait they would get none if
 * the sender closed the app right after the text.
 */
const AWAY_MS = 30_000;

export interface KeyIssueReport {
  epoch: number;
  total: number;
  /** Wrapped keys that the homeserver took: a section's reader gets one for each epoch. */
  granted: number;
  failed: { userId: string; why: string }[];
}

/** Epochs with their keys, the oldest first. */
export type Keys = readonly (readonly [epoch: string, key: string])[];

export interface Gift {
  readonly circle: Circle;
  /** The newest epoch of which a key is given. */
  readonly epoch: number;
  /** The readers who get keys, in this order. */
  readonly users: readonly string[];
  /** The keys for one reader. Called when the reader's present account keys are known. */
  keysFor(userId: string): Keys;
  /** Also gives the key to accounts that are too old to have an identity key. */
  readonly toOldAccounts: boolean;
  /** A refusal by the homeserver is raised as an error. Otherwise only the report tells of it. */
  readonly raises: boolean;
}

export function keyGrants(c: Client): (gift: Gift) => Promise<KeyIssueReport> {
  return async ({ circle, epoch, users, keysFor, toOldAccounts, raises }) => {
    const { keyRoom } = circle;
    const report: KeyIssueReport = { epoch, total: users.length, granted: 0, failed: [] };

    function fail(userId: string, why: string): void {
      report.failed.push({ userId, why });
      c._log(`${keyInLog(keyRoom, epoch)} → ${userId}: НЕ выдан — ${why || 'ошибка'}`);
    }

    async function wrap(userId: string, told: unknown): Promise<KeyGrant[]> {
      try {
        const target = await c.rooms.wrapTarget(userId, RECENT_MS, told);
        if (!target.identityKey && !toOldAccounts) throw new AppError(NO_IDENTITY, { code: 'no-keys' });
        // While account keys were asked for, the user may have compared another root key of this contact.
        if (!c.devices.isRootOf(userId, target.pgpPublicKey ?? '')) return [];
        // The newest key goes first: with it the reader opens what is written now.
        const keys = keysFor(userId).toReversed();
        return await Promise.all(
          keys.map(([name, key]) => c.rooms.grantOf(userId, target, keyRoom, Number(name), key)),
        );
      } catch (error) {
        fail(userId, errorMessage(error));
        return [];
      }
    }

    async function send(grants: readonly KeyGrant[]): Promise<void> {
      try {
        const { stored } = await circle.grant(grants);
        const taken = Math.min(numberOr(stored, grants.length), grants.length);
        report.granted += taken;
        for (const { userId } of grants.slice(taken)) fail(userId, 'сервер не принял');
      } catch (error) {
        if (raises) throw error;
        for (const { userId } of grants) fail(userId, `сервер: ${errorMessage(error)}`);
      }
    }

    async function giveTo(usersOfHome: readonly string[]): Promise<void> {
      for (const some of inChunks(usersOfHome, MAX_PEER_STATES)) {
        const told = await c.rooms.askAboutAll(some, RECENT_MS);
        const grants = await inParallel(some, WORKERS, (userId) => wrap(userId, told[userId]));
        for (const next of inChunks(grants.flat(), GRANTS_AT_ONCE)) await send(next);
      }
    }

    const { here = [], away = [] } = Object.groupBy(users, (userId) =>
      homeOf(userId) === homeOf(c.userId) ? 'here' : 'away',
    );
    const givingAway = inParallel([...Map.groupBy(away, homeOf).values()], WORKERS, giveTo);
    await Promise.all([giveTo(here), Promise.race([givingAway, pause(AWAY_MS)])]);
    return report;
  };
}
