/** `npm start`: the headless homeserver. Plain JavaScript, so that nothing has to be compiled before the cache is there. */
import module from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';

const { enableCompileCache, flushCompileCache } = module;
if (!flushCompileCache || Number.parseInt(process.versions.node, 10) < 24) {
  const own = 'node_modules/.bin/node';
  console.error(
    `[homeserver] ⚠ нужен Node.js 24 или новее, а здесь ${process.version}; после npm ci он есть: ${own}`,
  );
  process.exit(1);
}
// This folder keeps the compiled sources. Later starts don't load the compiler, which would hold 30 MB for good.
const cache = join(homedir(), '.cache', 'tarvesk');
enableCompileCache(cache);
// Threads find the folder by this variable.
process.env.NODE_COMPILE_CACHE ??= cache;
const { guardFirst } = await import('@tarvesk/updates/guard-first');
await guardFirst(import.meta.url);
const [{ createServer }, { runHeadless }] = await Promise.all([
  import('./server.ts'),
  import('./runtime/headless.ts'),
]);
await runHeadless(createServer);
flushCompileCache();
