import assert from 'node:assert/strict';
import { X509Certificate } from 'node:crypto';
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { emptyFolder } from '../../../../tests/folder.ts';
import { ensureOwnCert, tlsPair } from '../src/files/tls-cert.ts';

test('a pair is made once, matches, and half a pair is replaced whole', (t) => {
  const dir = join(emptyFolder(t), 'tls');
  assert.equal(ensureOwnCert(dir), dir);
  const first = tlsPair(dir, '');
  const certificate = new X509Certificate(first.cert);
  assert.match(certificate.subject, /^CN=[0-9a-f]{10}\.(cdn|edge|static|media)\.net$/);
  assert.equal(statSync(join(dir, 'key.pem')).mode & 0o777, 0o600);

  ensureOwnCert(dir);
  assert.deepEqual(tlsPair(dir, ''), first);

  rmSync(join(dir, 'cert.pem'));
  writeFileSync(join(dir, 'key.pem'), 'half a key');
  ensureOwnCert(dir);
  assert.match(readFileSync(join(dir, 'key.pem'), 'utf8'), /PRIVATE KEY/);
});

test('empty files of a tool that ran out of room are not kept', (t) => {
  const dir = emptyFolder(t);
  const tool = join(dir, 'openssl');
  writeFileSync(tool, '#!/bin/sh\nfor file; do case $file in *.pem) : > "$file";; esac; done\n', {
    mode: 0o755,
  });
  const path = process.env.PATH;
  t.after(() => {
    process.env.PATH = path;
  });
  process.env.PATH = dir;
  assert.equal(ensureOwnCert(join(dir, 'tls')), null);
  process.env.PATH = path;
  assert.equal(ensureOwnCert(join(dir, 'tls')), join(dir, 'tls'));
});

test('an unusable folder gives null, and a missing pair names the folder', (t) => {
  const dir = emptyFolder(t);
  const file = join(dir, 'file');
  writeFileSync(file, '');
  assert.equal(ensureOwnCert(file), null);
  assert.throws(() => tlsPair(file, join(dir, 'none')), {
    message: new RegExp(`key.pem/cert.pem в ${file}$`),
  });
});
