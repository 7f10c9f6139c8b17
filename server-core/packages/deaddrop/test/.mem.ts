import { collectGarbage } from '@tarvesk/platform';
import { setTimeout as wait } from 'node:timers/promises';
import { Store } from '../src/store/store.ts';
const show = (n: string) => { const m = process.memoryUsage(); console.log(n, Object.entries(m).map(([k, v]) => `${k} ${(v / 1e6).toFixed(0)}`).join(' ')); };
show('begin'); let t = performance.now();
const s = new Store('/tmp/node-try/f0'); console.log('load ms', performance.now() - t, s.stats()); show('loaded');
for (let i=0;i<4;i++) { collectGarbage('major'); await wait(700); show('gc'+i); }
