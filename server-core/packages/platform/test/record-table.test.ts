import assert from 'node:assert/strict';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { emptyFolder } from '../../../../tests/folder.ts';
import { RecordTable, type RecordTableOptions } from '../src/index.ts';

const PAGE = 4096;
const COUNT = 3000;

test('a lost page takes only its own records, and older ones from elsewhere fill the gap alone', async (t) => {
  const folder = emptyFolder(t);
  const path = join(folder, 'records.db');
  const ids = Array.from({ length: COUNT }, (_, n) => `id${String(n).padStart(5, '0')}`);

  function open(former?: RecordTableOptions['former']) {
    const records = new Map<string, unknown>();
    const table = new RecordTable({
      path,
      load: (id, value) => void records.set(id, value),
      valueOf: (id) => records.get(id),
      log: () => {},
      failure: '',
      ...(former && { former }),
    });
    return { records, table };
  }
  const { records, table } = open();
  for (const id of ids) {
    records.set(id, 'new');
    table.changed(id);
  }
  await table.commit();
  await table.close();

  const bytes = readFileSync(path);
  const lost = Math.floor(bytes.length / PAGE / 2) * PAGE;
  writeFileSync(path, bytes.fill(0, lost, lost + PAGE));
  const former = { mark: 1, records: ids.map((id) => [id, 'old'] as const) };
  await open(former).table.close();

  const again = open();
  await again.table.close();
  const old = ids.filter((id) => again.records.get(id) === 'old');
  assert.equal(again.records.size, COUNT);
  assert.ok(old.length > 0 && old.length < COUNT / 10, `${old.length} records are as they were`);

  assert.equal(again.table.isDamaged, true);
  const [aside = ''] = readdirSync(folder).filter((name) => /damaged-\d+$/.test(name));
  rmSync(join(folder, aside));
  assert.equal(again.table.isDamaged, false, 'the operator has taken away the file that the log names');
});

test('others have their turn while very many records are written', async (t) => {
  const folder = emptyFolder(t);
  let written = 0;
  const table = new RecordTable({
    path: join(folder, 'records.db'),
    load: () => {},
    valueOf: () => ++written,
    log: () => {},
    failure: '',
  });
  for (let n = 0; n < COUNT; n++) table.changed(`${n}`);
  const all = table.commit();
  await new Promise(setImmediate);
  assert.ok(written < COUNT, `${written} records in one go`);
  await all;
  assert.equal(written, COUNT);
  await table.close();
});
