/** The floor for media: Node's own streams between the network and the disk. */
import { createReadStream, createWriteStream } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';

const { PORT = '0', FOLDER = '' } = process.env;

createServer(async (req, res) => {
  const file = join(FOLDER, new URL(req.url ?? '/', 'http://x').searchParams.get('file') ?? 'file');
  if (req.method === 'POST') {
    await pipeline(req, createWriteStream(file, { flush: true }));
    res.end('{}');
  } else if (req.url === '/health') res.end();
  else await pipeline(createReadStream(file), res);
}).listen(Number(PORT));
