/** The features of this folder. */
import { admin } from './admin.ts';
import { backupFile } from './backup-file.ts';
import { keyBackup } from './key-backup.ts';
import { login } from './login.ts';
import { password } from './password.ts';
import { recovery } from './recovery.ts';

export const accountFeatures = [admin, backupFile, keyBackup, login, password, recovery] as const;
