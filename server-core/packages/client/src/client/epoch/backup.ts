/** A sealed copy of all epoch keys among the account's settings on the homeserver, for new and reinstalled devices. */
import { openJSON, sealJSON } from '@tarvesk/crypto';
import { fieldsOf, textOr } from '@tarvesk/wire';
import { after, type Timer } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import { addKeys } from './keyring.ts';
import type { EpochKeys } from './types.ts';

const DELAY_MS = 4000;
const RETRY_MS = 600_000;

type Needs = Pick<Client, 'ek' | 'putSelfSettings' | 'epoch' | '_keysMissing' | '_log' | 'sync'>;
type BackupApi = Pick<EpochKeys, 'backupBlob' | 'backupSoon' | 'backupNow' | 'mergeBackup' | 'restoreBackup'>;

export function backup(c: Needs): BackupApi {
  let timer: Timer | null = null;

  function writeAfter(ms: number): void {
    timer = after(ms, async () => {
      timer = null;
      await c.epoch.backupNow().catch(() => writeAfter(RETRY_MS));
    });
  }

  return {
    backupBlob() {
      const { mine, peers } = c.ek;
      // A new device that wrote its few keys over the stored ones would lose all earlier messages. Under keys that
      // stand in for the account's, nothing could ever open or replace the backup.
      if (!c.epoch.isBackupKnown || c._keysMissing || mine.length === 0) return null;
      const key = c.sync.key();
      return key && sealJSON(key, { mine, peers, at: c.epoch.now() });
    },

    backupSoon() {
      if (!timer) writeAfter(DELAY_MS);
    },

    async backupNow() {
      // A failed read must not lead to a write: it would replace all other settings.
      const settings = await c.sync.readSettings();
      c.epoch.mergeBackup(settings);
      if (!c.epoch.backupBlob()) return;
      if (!(await c.putSelfSettings(settings ?? {}))) throw new Error('Копия ключей не сохранена');
    },

    mergeBackup(settings) {
      const stored = textOr(settings?.ekBackup, '');
      if (!stored) {
        c.epoch.isBackupKnown = true;
        return false;
      }
      const key = c.sync.key();
      if (!key) return false;
      try {
        addKeys(c, fieldsOf(openJSON(key, stored)));
        c.epoch.isBackupKnown = true;
        return true;
      } catch {
        // Left as it is: another key of this account may still open it.
        c.epoch.isBackupKnown = false;
        c._log('[sec] копия ключей эпох на сервере не открылась, новая не записывается');
        return false;
      }
    },

    async restoreBackup() {
      try {
        if (!c.epoch.mergeBackup(await c.sync.readSettings())) return false;
        c.epoch.retryParked();
        return true;
      } catch {
        return false;
      }
    },
  };
}
