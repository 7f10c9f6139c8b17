/** The settings file. Without one the application starts with the defaults. */
import { mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage } from '@tarvesk/basics';
import { readIfPresent, writeFileAtomic } from '@tarvesk/platform/atomic-file';
import { isFields } from '@tarvesk/wire';
import { DEFAULTS, readSettings, type Settings } from './settings.ts';

export function createSettingsStore(userDataDir: string, log: (line: string) => void) {
  const file = join(userDataDir, 'config.json');
  const dataDir = join(userDataDir, 'server-data');

  try {
    mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  } catch {
    // The homeserver itself reports a folder that can't be made.
  }

  function load(): Settings {
    let problem: string;
    try {
      const text = readIfPresent(file);
      if (text === undefined) return DEFAULTS;
      const value: unknown = JSON.parse(text);
      if (isFields(value)) return readSettings(value);
      problem = 'не объект JSON';
    } catch (error) {
      problem = errorMessage(error);
    }
    log(`⚠ действуют начальные настройки: файл не читается (${problem}); он сохранён как ${file}.bad`);
    try {
      renameSync(file, `${file}.bad`);
    } catch (error) {
      log(`⚠ ${errorMessage(error)}`);
    }
    return DEFAULTS;
  }

  /** Saves the settings. Returns the reason when that fails: the former settings then stay in force. */
  function save(settings: Settings): string | null {
    try {
      writeFileAtomic(file, `${JSON.stringify(settings, null, 2)}\n`);
      return null;
    } catch (error) {
      log(`✗ не удалось сохранить настройки: ${errorMessage(error)}`);
      return Object(error).code === 'ENOSPC' ? 'на диске нет места' : errorMessage(error);
    }
  }

  return {
    /** The folder with the homeserver's data. */
    dataDir,
    load,
    save,
  };
}
