import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { createDoubleCheck } from '../../src/federation/double.ts';
import { loadServerIdentity } from '../../src/identity.ts';

test('a server whose double has fallen silent holds back for a day, then works again', async (t) => {
  const folder = emptyFolder(t);
  let clock = 0;
  let isSilent = false;
  const needs = {
    cfg: { domain: 'home.test' } as Parameters<typeof createDoubleCheck>[0]['cfg'],
    identity: loadServerIdentity(join(folder, 'identity.json')),
    store: { fedPendingPut: () => {} },
    ask: async () => null,
    now: () => clock,
    log: () => {},
  };
  const other = createDoubleCheck(needs);
  const server = createDoubleCheck({
    ...needs,
    async ask(_domain, path) {
      const proof = other.proofFor(path.split('id=')[1] ?? '');
      return isSilent ? null : { status: 200, data: { ok: false, proof } };
    },
  });
  assert.equal(await server.isDouble(), true);
  isSilent = true;
  clock += 23 * 3_600_000;
  assert.equal(await server.isDouble(), true);
  clock += 2 * 3_600_000;
  assert.equal(await server.isDouble(), false);
});
