/** The floor for messages: a server that parses JSON, inserts a row of the same size, writes a WebSocket frame and answers. */
import { createServer } from 'node:http';
import { Database } from '@tarvesk/platform';
import { type WebSocket, WebSocketServer } from 'ws';

const { PORT = '0', DATABASE = '' } = process.env;
const database = new Database(DATABASE);
database.db.exec('CREATE TABLE rows (seq INTEGER PRIMARY KEY, data TEXT)');
const insert = database.prepare('INSERT INTO rows (data) VALUES (?)');
const sockets = new Map<string, WebSocket>();

const server = createServer((req, res) => {
  const chunks: Buffer[] = [];
  req.on('data', (chunk: Buffer) => chunks.push(chunk));
  req.on('end', () => {
    const text = Buffer.concat(chunks).toString();
    if (text) {
      const { to } = JSON.parse(text) as { to: string };
      insert.run(text);
      sockets.get(to)?.send(`{"type":"message","envelope":${text}}`);
    }
    res.end('{"ok":true}');
  });
});
const hub = new WebSocketServer({ server, perMessageDeflate: false });
hub.on('connection', (socket, { url = '' }) => {
  sockets.set(new URL(url, 'http://x').searchParams.get('user') ?? '', socket);
});
server.listen(Number(PORT));
