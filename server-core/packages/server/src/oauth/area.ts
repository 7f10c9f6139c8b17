/** Signing in to websites as an area of the homeserver. */
import { join } from 'node:path';
import type { Area, Home } from '../runtime/home.ts';
import { createOAuth } from './index.ts';

export function oauthArea(home: Home): Area {
  const { routes, prune } = createOAuth({
    ...home,
    keyFile: join(home.folder, 'oauth-keys.json'),
    log: (line) => home.log(`oauth: ${line}`),
  });
  return { routes, jobs: [{ name: 'вход на сайты', everyMs: 600_000, run: prune }] };
}
