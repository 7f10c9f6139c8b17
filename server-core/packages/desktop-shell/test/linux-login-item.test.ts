import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { emptyFolder } from '../../../../tests/folder.ts';
import { setLinuxLoginItem } from '../src/linux-login-item.ts';

test('a path of any kind is started at login, until it is switched off', (t) => {
  const folder = emptyFolder(t);
  setLinuxLoginItem('App', ['/home/a b/100%/$x.AppImage', '--hidden'], folder);
  const file = join(folder, 'App.desktop');
  assert.match(readFileSync(file, 'utf8'), /^Exec="\/home\/a b\/100%%\/\\\\\$x\.AppImage" "--hidden"$/m);
  setLinuxLoginItem('App', false, folder);
  assert.throws(() => readFileSync(file));
});
