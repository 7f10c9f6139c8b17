/** Where a user's backups lie: kept here, and at other homeservers for the day when this one is gone. */

import { AppError } from '@tarvesk/basics';
import { textEqual } from '@tarvesk/crypto/bytes';
import { asText, CHANGED_MEANWHILE, type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import type { Services } from '../services.ts';

type PointerNeeds = Pick<Services, 'cfg' | 'rules' | 'store' | 'federation' | 'now'>;

/** The slot of the mirrors; other texts than these would let one user fill the table. */
const mirrorSlotOf = (slot: unknown): string => asText(slot).slice(0, 64);

export function createBackupPointers({ cfg, rules, store, federation, now }: PointerNeeds) {
  /** The homeservers that the settings name, this one left out. */
  const others = (): string[] =>
    Object.keys(cfg.resolver).filter((domain) => !rules.isOurDomain(domain.toLowerCase()));

  return {
    /** `replaces`: the id of the pointer that the device has read, empty for none. Without it any is replaced. */
    save(userId: string, { pointer, slot, mirrorToken, replaces }: Fields): void {
      if (!isFields(pointer) || !pointer.id) throw new AppError('нужен pointer', { status: 400 });
      const { id = '' } = fieldsOf(store.getDriveManifest(userId, asText(slot)));
      if (typeof replaces === 'string' && replaces !== String(id))
        throw new AppError('Бэкап уже заменило другое устройство', { status: 409, code: CHANGED_MEANWHILE });
      store.putDriveManifest(userId, pointer, asText(slot));
      if (typeof mirrorToken !== 'string' || !mirrorToken) return;

      const copy = { slot: mirrorSlotOf(slot ?? 'hist'), pointer, token: mirrorToken, at: now() };
      store.putDriveMirror(userId, copy.slot, pointer, mirrorToken, copy.at);
      for (const domain of others()) {
        const path = '/_tarvesk/federation/v1/drive-manifest-mirror';
        // Waits in the outbox when the other one is down.
        void federation.federationPost(domain, path, { user: userId, ...copy });
      }
    },

    /** Null when the user has none. */
    read: (userId: string, slot: string | null): unknown => store.getDriveManifest(userId, slot),

    /** Takes in a copy from the user's own homeserver. False when the one here is newer. */
    acceptMirror({ user, slot, pointer, token, at }: Fields, origin: string | null): boolean {
      const userId = asText(user);
      if (!userId || !isFields(pointer) || !pointer.id || !token) {
        throw new AppError('нужны user, pointer, token', { status: 400 });
      }
      if (!origin || rules.domainOf(userId) !== origin) {
        throw new AppError('не домашний сервер пользователя', { status: 403 });
      }
      const stated = typeof at === 'number' ? at : now();
      return store.putDriveMirror(userId, mirrorSlotOf(slot || 'fav'), pointer, asText(token), stated);
    },

    /** Null without the token that the copy was given with. */
    readMirror(user: string, slot: string, token: string): Fields | null {
      const mirror = user && token ? store.getDriveMirror(user, slot || 'fav') : null;
      if (!mirror?.token || !textEqual(mirror.token, token)) return null;
      return fieldsOf({ pointer: mirror.pointer, at: mirror.at });
    },
  };
}

export type BackupPointers = ReturnType<typeof createBackupPointers>;
