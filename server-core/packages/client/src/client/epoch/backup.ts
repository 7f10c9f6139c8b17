/** A sealed copy of all epoch keys among the account's settings on the homeserver, for new and reinstalled devices. */
import { openJSON, sealJSON } from '@tarvesk/crypto';
import { fieldsOf, textOr } from '@tarvesk/wire';
import { after, type Timer } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import { addKeys } from './keyring.ts';
import type { EpochMembers } from './types.ts';

const DELAY_MS = 4000;
const RETRY_MS = 600_000;

type Needs = Pick<
  Client,
  | 'ek'
  | 'putSelfSettings'
  | '_ekAddMine'
  | '_ekAddPeer'
  | '_ekBackupBlob'
  | '_ekBackupKnown'
  | '_ekBackupNow'
  | '_ekMergeBackup'
  | '_ekNow'
  | '_ekRetryPending'
  | '_keysMissing'
  | '_log'
  | '_readSelfSettings'
  | '_selfKey'
>;
type BackupApi = Pick<
  EpochMembers,
  '_ekBackupBlob' | '_ekBackupSoon' | '_ekBackupNow' | '_ekMergeBackup' | '_ekRestoreBackup'
>;

export function backup(c: Needs): BackupApi {
  let timer: Timer | null = null;

  function writeAfter(ms: number): void {
    timer = after(ms, async () => {
      timer = null;
      await c._ekBackupNow().catch(() => writeAfter(RETRY_MS));
    });
  }

  return {
    _ekBackupBlob() {
      const { mine, peers } = c.ek;
      // A new device that wrote its few keys over the stored ones would lose all earlier messages. Under keys that
      // stand in for the account's, nothing could ever open or replace the backup.
      if (!c._ekBackupKnown || c._keysMissing || mine.length === 0) return null;
      const key = c._selfKey();
      return key && sealJSON(key, { mine, peers, at: c._ekNow() });
    },

    _ekBackupSoon() {
      if (!timer) writeAfter(DELAY_MS);
    },

    async _ekBackupNow() {
      // A failed read must not lead to a write: it would replace all other settings.
      const settings = await c._readSelfSettings();
      c._ekMergeBackup(settings);
      if (!c._ekBackupBlob()) return;
      if (!(await c.putSelfSettings(settings ?? {}))) throw new Error('Копия ключей не сохранена');
    },

    _ekMergeBackup(settings) {
      const stored = textOr(settings?.ekBackup, '');
      if (!stored) {
        c._ekBackupKnown = true;
        return false;
      }
      const key = c._selfKey();
      if (!key) return false;
      try {
        addKeys(c, fieldsOf(openJSON(key, stored)));
        c._ekBackupKnown = true;
        return true;
      } catch {
        // Left as it is: another key of this account may still open it.
        c._ekBackupKnown = false;
        c._log('[sec] копия ключей эпох на сервере не открылась, новая не записывается');
        return false;
      }
    },

    async _ekRestoreBackup() {
      try {
        if (!c._ekMergeBackup(await c._readSelfSettings())) return false;
        c._ekRetryPending();
        return true;
      } catch {
        return false;
      }
    },
  };
}
