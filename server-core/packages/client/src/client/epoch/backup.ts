/** A sealed copy of all epoch keys among the account's settings on the homeserver, for new and reinstalled devices. */
import { sealJSON } from '@tarvesk/crypto';
import { type Fields, fieldsOf, listOf, textOr } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import { contentsOf, merge } from './backup-contents.ts';
import type { EpochKeys } from './types.ts';

/** The first characters of a sealed backup are its nonce. They tell whether this device has read that backup before. */
const BEGINNING = 24;

export function backup(c: Client) {
  /** How many changes there were so far, and how many of them the stored backup has. */
  let changes = 0;
  let stored = 0;

  /**
   * A new device has to read the stored backup before it writes one: its few keys would replace all earlier ones. A
   * device without the account's own keys never writes, since no other device could open its backup.
   */
  const mayWrite = (): boolean => Boolean(c.epoch.isBackupKnown) && !c._keysMissing && c.ek.mine.length > 0;

  /** Whether the stored backup lacks an own key, as after a crash. Other things that are missing can wait. */
  function lacksOwnKey(contents: Fields | null): boolean {
    const ids = new Set(listOf(contents?.mine).map((key) => fieldsOf(key).id));
    return c.ek.mine.some(({ id }) => !ids.has(id));
  }

  return {
    backupBlob(room = Number.POSITIVE_INFINITY) {
      const key = mayWrite() && c.sync.key();
      // A sealed text is twice as long as its contents.
      return key ? sealJSON(key, contentsOf(c, room / 2)) : null;
    },

    backupSoon() {
      changes++;
      c.backupRead = '';
      c.duties.doSoon('keyBackup');
    },

    async storeBackup() {
      const written = changes;
      if (stored < written) await c.epoch.backupNow();
      stored = written;
      return changes - written;
    },

    backupNow: () => c.sync.writeSettings((settings) => (mayWrite() ? (settings ?? {}) : null)),

    mergeBackup(settings) {
      const sealed = textOr(settings?.ekBackup, '');
      if (!sealed) {
        c.epoch.isBackupKnown = true;
        return null;
      }
      if (!c.sync.key()) return null;
      const contents = c.sync.open(sealed);
      c.epoch.isBackupKnown = contents !== null;
      if (!contents) {
        // The stored backup stays: another key of this account may still open it.
        c._log('[sec] копия ключей эпох на сервере не открылась, новая не записывается');
        return null;
      }
      merge(c, contents);
      if (stored === changes) c.backupRead = sealed.slice(0, BEGINNING);
      // What was read has to be saved, or the next start reads it again.
      c.delivery.track({});
      return contents;
    },

    async restoreBackup() {
      try {
        const known = c.backupRead;
        const settings = await c.sync.readSettings(known);
        if (known && settings?.ekBackup === known) {
          c.epoch.isBackupKnown = true;
          return;
        }
        const contents = c.epoch.mergeBackup(settings);
        if (c.epoch.isBackupKnown && lacksOwnKey(contents)) c.epoch.backupSoon();
        if (contents) c.epoch.retryParked();
      } catch {
        // `start` reads the backup again until it is known.
      }
    },
  } satisfies Partial<EpochKeys>;
}
