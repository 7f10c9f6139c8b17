import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { emptyFolder } from '../../../../tests/folder.ts';

const INSTALLER = fileURLToPath(new URL('../install.sh', import.meta.url));

test('the installed service has its data where the operator wants, and goes on when there is no room for a new one', (t) => {
  const folder = emptyFolder(t);
  const write = (path: string, text: string, mode?: number) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text, { mode });
  };
  // What the system would do with a service and its user is only noted.
  for (const tool of ['id', 'useradd', 'systemctl', 'chown'])
    write(
      `tools/${tool}`,
      `#!/bin/sh\n[ "$1" = -u ] && echo 0\necho "${tool} $*" >>${folder}/asked\n`,
      0o755,
    );
  write('tools/node', `#!/bin/sh\nexec "${process.execPath}" "$@"\n`, 0o755);
  for (const name of ['packages/deaddrop/src/node.js', 'start.mjs', 'package.json', 'VERSION'])
    write(`archive/${name}`, '');
  cpSync(INSTALLER, join(folder, 'archive/install.sh'));
  const install = (env = {}) =>
    spawnSync(join(folder, 'archive/install.sh'), {
      env: { PATH: `${folder}/tools:/usr/bin:/bin`, DESTDIR: join(folder, 'root'), ...env },
      encoding: 'utf8',
    });
  const unit = () => readFileSync(join(folder, 'root/etc/systemd/system/tarvesk-node.service'), 'utf8');

  assert.equal(install({ DD_DATA: '/mnt/big/node' }).status, 0);
  assert.equal(install({ DD_PUBLIC: 'http://203.0.113.5:8820' }).status, 0);
  assert.match(unit(), /^ReadWritePaths=\/opt\/tarvesk-node "\/mnt\/big\/node"$/m);
  assert.match(
    readFileSync(join(folder, 'asked'), 'utf8'),
    /chown -R tarvesk-node: \S+ \S+\/mnt\/big\/node$/m,
  );

  // As on a full disk.
  const before = readFileSync(join(folder, 'asked'), 'utf8');
  write('tools/cp', '#!/bin/sh\nexit 1\n', 0o755);
  assert.equal(install({ DD_MAX_BYTES: '1' }).status, 1);
  assert.doesNotMatch(readFileSync(join(folder, 'asked'), 'utf8').slice(before.length), /systemctl/);

  write('root/mnt/films/film.mkv', '');
  assert.match(install({ DD_DATA: '/mnt/films' }).stderr, /чужое/);
});
