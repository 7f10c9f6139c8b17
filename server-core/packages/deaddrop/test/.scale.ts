import { fork } from 'node:child_process';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { createHttpClient, createPeerClient } from '@tarvesk/platform';
import { makeHealer } from '../src/healing/healer.ts';
import { startNode } from '../src/start-node.ts';
const opts = (i: number) => ({ dataDir: `/tmp/node-try/f${i}`, host: '127.0.0.1', port: 18850 + i, publicUrl: `http://127.0.0.1:${18850 + i}`, seeds: 'http://127.0.0.1:18850', group: `g${i}`, rf: 5, gossipMs: 2000, listRate: { capacity: 1000, refillPerSec: 1000 } });
let t = performance.now();
const own = await startNode({ ...opts(0), heal: false }, () => {});
console.log('start with 100,000', (performance.now() - t).toFixed(0), 'ms');
const kids = [];
for (let i = 1; i < 5; i++) { const k = fork(new URL('./node-process.ts', import.meta.url), [JSON.stringify({ ...opts(i), heal: process.argv[2] !== 'quiet' })], { env: { DD_BOOT: '0' }, stdio: ['ignore', 'ignore', 'inherit', 'ipc'] }); kids.push(k); await once(k, 'message'); }
while (own.registry.nodes().length < 5) await wait(200);
console.log('members', own.registry.nodes().length);
const h = monitorEventLoopDelay({ resolution: 5 }); h.enable();
const peers = createPeerClient({ http: createHttpClient(), ownUrl: own.publicUrl });
const healer = makeHealer({ store: own.store, registry: own.registry, nodeId: own.identity.nodeId, peers }, { rf: 5 });
for (let r = 0; r < 1; r++) { t = performance.now(); const c = process.cpuUsage(); const res = await healer.healNext(); const cpu = process.cpuUsage(c); console.log('whole round', (performance.now() - t).toFixed(0), 'ms, cpu', ((cpu.user + cpu.system) / 1000).toFixed(0), 'ms', res, 'loop p99', (h.percentile(99) / 1e6).toFixed(0), 'max', (h.max / 1e6).toFixed(0)); h.reset(); }
for (let r = 0; r < 3; r++) { t = performance.now(); const c = process.cpuUsage(); await healer.healNext(); console.log('next round', (performance.now() - t).toFixed(0), ((process.cpuUsage(c).user) / 1000).toFixed(0)); }
console.log('rss', (process.memoryUsage().rss / 1e6).toFixed(0), 'heap', (process.memoryUsage().heapUsed / 1e6).toFixed(0));
await wait(20000);
for (const k of kids) { const s = (await import('node:fs')).readFileSync(`/proc/${k.pid}/status`, 'utf8'); const st = (await import('node:fs')).readFileSync(`/proc/${k.pid}/stat`, 'utf8').split(' '); console.log('kid rss', /VmRSS:\s+(\d+)/.exec(s)?.[1], 'cpu s', (Number(st[13]) + Number(st[14])) / 100); k.kill(); }
await own.stop();
