/** A homeserver for route tests, whose drive fleet is the given nodes. */
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { type AdminSettings, loadAdminSettings } from '../../src/administration/index.ts';
import type { Config } from '../../src/config/index.ts';
import type { DropNode } from '../../src/deaddrop-fed/nodes.ts';
import { driveRoutes } from '../../src/http/drive/index.ts';
import { loadServerIdentity, type ServerIdentity } from '../../src/identity.ts';
import { type Drive, openDrive } from '../../src/runtime/drive.ts';
import { startFixture, type TestServices } from '../http/fixture.ts';

export async function startWithDrive(
  t: Pick<TestContext, 'after'>,
  seeds: readonly string[],
  cfg: Partial<Config> = {},
) {
  const opened: { drive?: Drive; identity?: ServerIdentity; settings?: AdminSettings } = {};
  const ends: (() => void)[] = [];
  /** Nodes that the server has heard of from others. */
  const found: DropNode[] = [];
  function routes(services: TestServices) {
    const folder = dirname(services.store.dbPath);
    const identity = loadServerIdentity(join(folder, 'identity.json'));
    const settings = loadAdminSettings(services.store, () => {});
    const ddfed = { nodes: found, seeds: [...seeds] };
    const drive = openDrive({ services, identity, settings, ddfed, folder }, (end) => ends.push(end));
    Object.assign(opened, { drive, identity, settings });
    return driveRoutes(drive.drive);
  }
  const server = await startFixture(routes, { cfg });
  t.after(async () => {
    for (const end of ends) end();
    await opened.drive?.coldTier.close();
    await server.close();
  });
  if (!opened.drive || !opened.identity || !opened.settings) throw new Error('no drive');
  return { ...server, found, ...opened.drive, identity: opened.identity, settings: opened.settings };
}
