import assert from 'node:assert/strict';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { runInNewContext } from 'node:vm';
import { buildPageScripts } from '../build/page-scripts.ts';

test('a page gets each module as one global', async (t) => {
  const folder = await mkdtemp(join(tmpdir(), 'page-scripts-'));
  t.after(() => rm(folder, { recursive: true }));
  await buildPageScripts(folder);
  const inPage = async (file: string, expression: string) =>
    runInNewContext(`${await readFile(join(folder, file), 'utf8')};${expression}`);
  assert.equal(
    await inPage('layout-fix.js', `Object.keys(LayoutFix).sort() + LayoutFix.suggest('ghbdtn').text`),
    'judge,score,suggest,toEn,toRuпривет',
  );
  assert.equal(await inPage('room-rights.js', `TkRights.roleOf({ owner: 'anna:h' }, 'anna:h')`), 'owner');
});
