/*
 * Runs the real `install.sh` three times against a temporary folder that stands for the root of
 * the system. Small scripts placed first in the PATH replace the tools that would change the
 * machine, and note their calls in a file. The steps build on each other: the second run must keep
 * the settings and data that the first has left, and the third starts from the installed folder
 * itself. Their order can't be changed.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { emptyFolder } from '../../../../tests/folder.ts';

const INSTALLER = fileURLToPath(new URL('../install.sh', import.meta.url));
const APP = 'opt/tarvesk-udp-relay';

function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

test('the installer sets the node up, and keeps settings and data when it runs again', (t) => {
  const folder = emptyFolder(t);
  const [root, archive, tools] = [join(folder, 'root'), join(folder, 'archive'), join(folder, 'tools')];
  // Stand-ins for the system's tools: they note how they are called, and do nothing.
  mkdirSync(tools);
  // `id -u` prints 0, so the installer believes that it runs as root. Each script ends with a
  // successful `echo`, so each call seems to succeed, and `sleep` doesn't wait.
  for (const tool of ['id', 'useradd', 'systemctl', 'chown', 'ufw', 'sleep']) {
    writeFileSync(
      join(tools, tool),
      `#!/bin/sh\n[ "$1" = -u ] && echo 0\necho "${tool} $*" >>${folder}/asked\n`,
    );
    chmodSync(join(tools, tool), 0o755);
  }
  // The Node.js of this test may stand in a home folder, which the installer refuses.
  writeFileSync(join(tools, 'node'), `#!/bin/sh\nexec "${process.execPath}" "$@"\n`, { mode: 0o755 });
  // Builds an archive whose program consists of its version. The file `only-in-…` shows later
  // whether an older release has left something behind.
  const unpack = (version: string, to = archive) => {
    write(join(to, 'packages/relay/bin/udp-vps.js'), version);
    write(join(to, `only-in-${version}`), '');
    cpSync(INSTALLER, join(to, 'install.sh'));
  };
  // The environment is replaced, not extended, so settings of the machine that runs the test don't
  // leak in. A failing installer makes `execFileSync` throw, which fails the test.
  const install = (env = {}, from = archive) =>
    execFileSync(join(from, 'install.sh'), {
      env: { PATH: `${tools}:/usr/bin:/bin`, DESTDIR: root, ...env },
      encoding: 'utf8',
    });
  const installed = (path: string) => readFileSync(join(root, path), 'utf8');

  // The first token holds a quote, a backslash, a dollar sign and backticks. All of them must
  // reach the settings file escaped, and the line break unchanged.
  const servers = 'https://a.org|se"cr\\et$(x)`y`;\nhttps://b.org|t2';
  unpack('v1');
  const said = install({ URT_SERVERS: servers, URT_COUNTRY: 'de' });
  assert.match(said, /регистрируется на: https:\/\/a\.org https:\/\/b\.org$/m);
  assert.match(said, /✅/);
  // The tokens may show neither in the output nor in the service's unit file.
  assert.doesNotMatch(said + installed('etc/systemd/system/tarvesk-udp-relay.service'), /cr\\et|t2/);
  const settings = installed('etc/tarvesk-udp-relay.env');
  assert.match(
    settings,
    /URT_SERVERS="https:\/\/a\.org\|se\\"cr\\\\et\\\$\(x\)\\`y\\`;\nhttps:\/\/b\.org\|t2"/,
  );
  assert.equal(statSync(join(root, 'etc/tarvesk-udp-relay.env')).mode & 0o777, 0o600);
  assert.match(readFileSync(join(folder, 'asked'), 'utf8'), /systemctl restart tarvesk-udp-relay/);

  write(join(root, APP, 'data/kept'), 'мои');
  // Without this, the marker of v1 would still lie in the archive, and the check for leftovers
  // would prove nothing.
  rmSync(archive, { recursive: true });
  unpack('v2');
  install({ TARVESK_UDP_RELAY_PORT: '9000' });
  // A run that names one setting changes that one alone. The servers and the country remain from
  // the first run.
  assert.equal(installed('etc/tarvesk-udp-relay.env'), settings.replace('PORT="8812"', 'PORT="9000"'));
  assert.equal(installed(`${APP}/packages/relay/bin/udp-vps.js`), 'v2');
  assert.equal(installed(`${APP}/data/kept`), 'мои');
  assert.ok(!existsSync(join(root, APP, 'only-in-v1')));

  // The operator has unpacked the archive in the node's own folder.
  unpack('v3', join(root, APP));
  // Without a bar between address and token the pair is no target, which the installer has to say.
  assert.match(
    install({ URT_SERVERS: 'https://a.org t1' }, join(root, APP)),
    /НЕ будет саморегистрироваться/,
  );
  assert.equal(installed(`${APP}/packages/relay/bin/udp-vps.js`), 'v3');
});
