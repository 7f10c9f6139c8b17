/** The floor for a dead-drop node: a server that writes two files for each packet, and answers with a list of usual length. */
import { writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';

const { PORT, FOLDER = '' } = process.env;
const item = { msgId: 'ab'.repeat(32), size: 1084, at: Date.now() };
let files = 0;

createServer((req, res) => {
  const chunks: Buffer[] = [];
  req.on('data', (chunk: Buffer) => chunks.push(chunk));
  req.on('end', async () => {
    if (req.method === 'PUT') {
      const path = join(FOLDER, String(files++));
      await writeFile(`${path}.bin`, Buffer.concat(chunks), { flush: true });
      await writeFile(`${path}.json`, JSON.stringify({ ...item, ...req.headers }), { flush: true });
    }
    res.end(JSON.stringify({ ok: true, items: Array(10).fill(item) }));
  });
}).listen(Number(PORT));
