import { mkdirSync, writeFileSync } from 'node:fs';
import { recipient } from './packets.ts';
const [folder = '', count] = process.argv.slice(2);
for (const k of ['blobs','meta','acks']) mkdirSync(`${folder}/${k}`, { recursive: true });
const users = Array.from({ length: 200 }, recipient);
for (let i = 0; i < Number(count); i++) {
  const { msgId, mailbox, epoch, blob } = users[i % 200]!.packet();
  writeFileSync(`${folder}/blobs/${msgId}.bin`, blob);
  writeFileSync(`${folder}/meta/${msgId}.json`, JSON.stringify({ mailbox, epoch, expiry: Date.now() + 6e8, size: blob.length, at: Date.now() }));
}
