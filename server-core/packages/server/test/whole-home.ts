/** A whole homeserver in this thread, with every route that there is. Its jobs run only when a test says so. */
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { endParts } from '@tarvesk/service';
import { listen } from '../../../../tests/ports.ts';
import { createHandler } from '../src/http/handler.ts';
import { homeserverAreas } from '../src/runtime/areas.ts';
import type { Area } from '../src/runtime/home.ts';
import { openHome } from '../src/runtime/open-home.ts';
import { mergeConfig, type Overrides } from '../src/runtime/settings.ts';

export async function openWholeHome(settings: Overrides, now = Date.now) {
  const folder = mkdtempSync(join(tmpdir(), 'whole-home-'));
  const cfg = mergeConfig({ storePath: join(folder, 'store.json'), ...settings });
  const log = () => {};
  const take = () => Promise.reject(new Error('no packets here'));
  const parts: Area[] = [];
  const home = openHome({ cfg, version: 'test', standalone: false, take, now, log, print: log }, parts);
  parts.push(...homeserverAreas(home));
  const routes = parts.flatMap((part) => part.routes ?? []);
  const server = createServer(createHandler(home, routes));
  server.on('upgrade', home.hub.handleUpgrade);
  return {
    home,
    routes,
    jobs: parts.flatMap((part) => part.jobs ?? []),
    port: await listen(server),
    async close() {
      server.close().closeAllConnections();
      await endParts(parts, log);
      rmSync(folder, { recursive: true });
    },
  };
}
