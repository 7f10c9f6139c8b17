/** The features of this folder. */
import { area } from '../area.ts';
import { admin } from './admin.ts';
import { backupFile } from './backup-file.ts';
import { keyBackup } from './key-backup.ts';
import { login } from './login.ts';
import { password } from './password.ts';
import { privacy } from './privacy.ts';
import { profile } from './profile.ts';
import { recovery } from './recovery.ts';
import { verification } from './verification.ts';

export const accountFeatures = [
  area('account', { open: [login, recovery, privacy], inner: [keyBackup] }),
  admin,
  backupFile,
  password,
  profile,
  verification,
] as const;
