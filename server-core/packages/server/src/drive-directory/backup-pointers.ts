/** Keeps pointers to users' backups. Other homeservers have copies of them, for the day when this one is gone. */

import { AppError, within } from '@tarvesk/basics';
import { textEqual } from '@tarvesk/crypto/bytes';
import {
  asText,
  CHANGED_MEANWHILE,
  FEDERATION,
  type Fields,
  fieldsOf,
  isFields,
  isUserId,
  numberOr,
} from '@tarvesk/wire';
import { peerPays } from '../accounts/intake.ts';
import { assertWeight } from '../accounts/weight.ts';
import type { HomeAsker } from '../federation/index.ts';
import type { DirectoryNeeds } from './index.ts';

const MIRROR = 'drive-manifest-mirror';
export const MIRROR_PATH = FEDERATION + MIRROR;

interface Mirror {
  readonly slot: string;
  readonly pointer: Fields;
  readonly token: string;
  readonly at: number;
}

/** How long the user's own homeserver may take to answer. The device that asks for the copy waits twice as long. */
const HOME_MS = 4000;
/** The longest copy of a pointer, in characters of JSON. */
const MIRROR_WEIGHT = 8 * 1024;
/** How many copies of pointers are kept for one user. */
const MOST_MIRRORS = 16;

/** Shortens a pointer for its copy. Without the list of chunks it still leads to the backup. */
function lightPointer(pointer: Fields): Fields {
  const { chunkIds: _, ...way } = pointer;
  const light = [pointer, way].find((form) => JSON.stringify(form).length <= MIRROR_WEIGHT);
  if (light) return light;
  throw new AppError('Слишком большой pointer', { status: 413 });
}

export function createBackupPointers({ cfg, rules, store, intake, federation, now }: DirectoryNeeds) {
  /** The other homeservers that the settings name. */
  const others = (): string[] =>
    Object.keys(cfg.resolver).filter((domain) => !rules.isOurDomain(domain.toLowerCase()));

  /** Saves a copy of a pointer. False when a newer copy is saved already, or the user has too many. */
  const keepMirror = (userId: string, { slot, pointer, token, at }: Mirror): boolean =>
    store.hasDriveMirrorRoom(userId, slot, MOST_MIRRORS) &&
    store.putDriveMirror(userId, slot, pointer, token, at);

  return {
    /**
     * Saves the pointer to a user's backup. If `replaces` is not the id of the present pointer, another device has
     * saved a newer one, and this fails. Without `replaces` any pointer is replaced.
     */
    save(userId: string, { pointer, slot, mirrorToken, replaces }: Fields): void {
      if (!isFields(pointer) || !pointer.id) throw new AppError('нужен pointer', { status: 400 });
      const { id = '' } = fieldsOf(store.getDriveManifest(userId, asText(slot)));
      if (typeof replaces === 'string' && replaces !== String(id))
        throw new AppError('Бэкап уже заменило другое устройство', { status: 409, code: CHANGED_MEANWHILE });
      assertWeight(pointer, 'ownCopy');
      store.putDriveManifest(userId, pointer, asText(slot));
      if (typeof mirrorToken !== 'string' || !mirrorToken) return;

      const copy = {
        slot: asText(slot ?? 'hist'),
        pointer: lightPointer(pointer),
        token: mirrorToken,
        at: now(),
      };
      keepMirror(userId, copy);
      for (const domain of others()) {
        // The copy waits in the outbox while the other homeserver is down.
        void federation.federationPost(domain, MIRROR_PATH, { user: userId, ...copy });
      }
    },

    /** The user's pointer; null when there is none. */
    read: (userId: string, slot: string | null): unknown => store.getDriveManifest(userId, slot),

    /** Saves a copy that the user's own homeserver has sent. False when a newer copy is saved already. */
    acceptMirror({ user, slot, pointer, token, at }: Fields, origin: string | null): boolean {
      const userId = asText(user);
      if (!isUserId(userId) || !isFields(pointer) || !pointer.id || !token) {
        throw new AppError('нужны user, pointer, token', { status: 400 });
      }
      if (!origin || rules.domainOf(userId) !== origin) {
        throw new AppError('не домашний сервер пользователя', { status: 403 });
      }
      intake.records.take(peerPays(origin, userId), pointer);
      const stated = typeof at === 'number' ? at : now();
      return keepMirror(userId, {
        slot: asText(slot || 'fav'),
        pointer: lightPointer(pointer),
        token: asText(token),
        at: stated,
      });
    },

    /**
     * Gives the copy of a pointer to a device that shows its token, or else null. A revoked device knows the token too.
     * So if the user's own homeserver has as new a pointer, only the date is given (`knownAt`), and the device has to
     * sign in there.
     */
    async readMirror(
      { user, slot, token }: Readonly<Record<'user' | 'slot' | 'token', string>>,
      asker: HomeAsker,
    ): Promise<{ pointer: unknown; at: number } | { knownAt: number } | null> {
      const mirror = user && token ? store.getDriveMirror(user, slot || 'fav') : null;
      if (!mirror?.token || !textEqual(mirror.token, token)) return null;
      const { pointer, at } = mirror;
      if (rules.isLocal(user)) return { knownAt: at };
      const question = { query: { user, slot, token }, timeoutMs: HOME_MS, asker };
      const home = await within(HOME_MS, federation.askHome(user, MIRROR, question));
      const knownAt = numberOr(home?.data.at, 0);
      return knownAt >= at ? { knownAt } : { pointer, at };
    },
  };
}
