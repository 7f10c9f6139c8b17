/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { admin } from './admin.ts';
import { backupFile } from './backup-file.ts';
import { keyBackup } from './key-backup.ts';
import { login } from './login.ts';
import { password } from './password.ts';
import { privacy } from './privacy.ts';
import { profile } from './profile.ts';
import { recovery } from './recovery.ts';
import type { Account } from './types.ts';
import { verification } from './verification.ts';

function account(c: Client) {
  const signIn = login(c);
  const recovering = recovery(c);
  const lists = privacy(c);
  const account: Account = {
    ...signIn.account,
    ...recovering.account,
    ...lists.account,
    ...keyBackup(c),
  };
  return { ...signIn, ...recovering, ...lists, account };
}

export const accountFeatures = [account, admin, backupFile, password, profile, verification] as const;
