import { spawn } from 'node:child_process'; import { connect } from 'node:net'; import { readFileSync } from 'node:fs'; import { setTimeout as wait } from 'node:timers/promises';
import { randomBytes } from '@tarvesk/crypto/bytes'; import { msgIdOf } from '@tarvesk/network';
const node = spawn(process.execPath, [new URL('../src/node.ts', import.meta.url).pathname], { env: { DD_BOOT: '0', DD_AUTOUPDATE: '0', DD_DATA: '/tmp/node-try/flood', DD_PORT: '18870', DD_PUBLIC: 'http://127.0.0.1:18870', PATH: process.env.PATH }, stdio: ['ignore', 'ignore', 'inherit'] });
const rss = () => Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${node.pid}/status`, 'utf8'))![1]) / 1024;
await wait(3000); let peak = 0; const watch = setInterval(() => { peak = Math.max(peak, rss()); }, 20);
console.log('idle', rss().toFixed(0));
const blob = Buffer.alloc(16 << 20, 7); const id = msgIdOf(blob);
let refused = 0, ok = 0, cut = 0;
const flood = (i: number, headers: string, body: Buffer) => new Promise<void>((done) => { const s = connect(18870, '127.0.0.1'); let got = ''; s.on('data', (d) => { got += d; if (got.includes('"ok"')) s.end(); }); s.on('error', () => {}); s.on('close', () => { if (got.includes('"ok":true')) ok++; else if (got) refused++; else cut++; done(); }); s.write(`PUT /dd/put HTTP/1.1\r\nhost: x\r\nx-forwarded-for: 5.5.5.${i % 50}\r\n${headers}content-length: ${body.length}\r\n\r\n`); s.write(body); });
let t = performance.now();
await Promise.all(Array.from({ length: 150 }, (_, i) => flood(i, `x-dd-msgid: ${id.replace(/^./, 'f')}\r\nx-dd-mailbox: m\r\n`, blob)));
console.log('150 x 16 MiB junk at once:', { ok, refused, cut }, (performance.now() - t).toFixed(0), 'ms, peak RSS', peak.toFixed(0));
ok = refused = cut = 0; peak = 0;
// one stranger fills what he can
for (let i = 0; i < 60; i++) { const b = Buffer.from(randomBytes(16 << 20)); await flood(7, `x-dd-msgid: ${msgIdOf(b)}\r\nx-dd-mailbox: m${i}\r\n`, b); }
console.log('one address, 60 valid blobs of 16 MiB:', { ok, refused, cut }, await (await fetch('http://127.0.0.1:18870/dd/health')).text(), 'peak', peak.toFixed(0));
clearInterval(watch); await wait(3000); console.log('after', rss().toFixed(0)); node.kill();
