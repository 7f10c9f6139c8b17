/**
 * A storage worker as volunteers run it, for tests and measurements: one drive that keeps chunks in a folder or in memory.
 * As a program: `node worker.ts --node http://127.0.0.1:8820 --dir /tmp/drive [--gb 1] [--zone z] [--account a:b]`.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { blake3 } from '@tarvesk/crypto/blake3';
import { bytesToHex, hexToBytes } from '@tarvesk/crypto/bytes';
import { ed25519Pair, ed25519Public } from '@tarvesk/crypto/primitives';
import { signText } from '@tarvesk/network';
import { isMain } from '@tarvesk/platform';
import { WebSocket } from 'ws';

interface Chunks {
  get(id: string): Buffer | undefined;
  set(id: string, bytes: Buffer): void;
  delete(id: string): void;
  ids(): Iterable<string>;
}

function inFolder(dir: string): Chunks {
  mkdirSync(dir, { recursive: true });
  const path = (id: string) => join(dir, `${id}.chunk`);
  return {
    get: (id) => (existsSync(path(id)) ? readFileSync(path(id)) : undefined),
    set(id, bytes) {
      writeFileSync(`${path(id)}.tmp`, bytes);
      renameSync(`${path(id)}.tmp`, path(id));
    },
    delete: (id) => rmSync(path(id), { force: true }),
    ids: () =>
      readdirSync(dir)
        .filter((name) => name.endsWith('.chunk'))
        .map((name) => name.slice(0, -6)),
  };
}

function inMemory(): Chunks {
  const chunks = new Map<string, Buffer>();
  return {
    get: (id) => chunks.get(id),
    set: (id, bytes) => void chunks.set(id, bytes),
    delete: (id) => void chunks.delete(id),
    ids: () => chunks.keys(),
  };
}

export interface WorkerOptions {
  /** The node's address, or that of its separate drive port. */
  node: string;
  /** Keeps the key and the chunks; none for a drive in memory. */
  dir?: string;
  capacityGB?: number;
  tarveskId?: string;
  zone?: string;
  /** How often it looks for its node again after losing it; 0 for never. */
  reconnectMs?: number;
  reportMs?: number;
  /** Changes the worker's answers. When it returns undefined, the worker stays silent. */
  tamper?: (answer: Frame, asked: Frame) => Frame | undefined;
  hello?: Frame;
}

export type Frame = Readonly<Record<string, unknown>>;

export interface FakeWorker {
  readonly driveId: string;
  readonly chunks: Chunks;
  /** Every frame from the node but chunks and statistics. */
  readonly heard: Frame[];
  /** Resolves with the first frame of this kind, also one that has come already. */
  next(type: string): Promise<Frame>;
  send(frame: Frame): void;
  /** Disconnects the drive, which keeps its chunks. */
  stop(): Promise<void>;
}

function keyIn(dir: string | undefined): Uint8Array {
  const path = dir && join(dir, 'key');
  if (path && existsSync(path)) return hexToBytes(readFileSync(path, 'utf8'));
  const { privateKey } = ed25519Pair();
  if (path) writeFileSync(path, bytesToHex(privateKey));
  return privateKey;
}

/** Resolves when the node has welcomed the drive. */
export async function startWorker(options: WorkerOptions): Promise<FakeWorker> {
  const {
    dir,
    capacityGB = 1,
    tarveskId = '',
    zone = '',
    reconnectMs = 0,
    tamper = (answer) => answer,
  } = options;
  const chunks = dir ? inFolder(dir) : inMemory();
  const key = keyIn(dir);
  const driveId = bytesToHex(ed25519Public(key));
  const heard: Frame[] = [];
  const waiting = new Set<{ type: string; done: (frame: Frame) => void }>();
  let bytesStored = 0;
  let count = 0;
  for (const id of chunks.ids()) {
    bytesStored += dir ? statSync(join(dir, `${id}.chunk`)).size : 0;
    count++;
  }
  let socket: WebSocket;
  let isStopped = false;

  function send(frame: Frame): void {
    if (socket.readyState !== WebSocket.OPEN) return;
    socket.send(JSON.stringify(frame));
  }
  const load = () => ({ bytesStored, chunks: count });

  function store(id: string, bytes: Buffer): Frame {
    if (bytesStored + bytes.length > capacityGB * 1024 ** 3) return { t: 'put-err', id };
    const held = chunks.get(id);
    chunks.set(id, bytes);
    bytesStored += bytes.length - (held?.length ?? 0);
    if (!held) count++;
    return { t: 'put-ok', id };
  }

  function remove(id: string): Frame {
    const held = chunks.get(id);
    chunks.delete(id);
    if (held) {
      bytesStored -= held.length;
      count--;
    }
    return { t: 'del-ok', id };
  }

  function answerTo(frame: Frame): Frame | undefined {
    const { t, rid } = frame;
    const id = String(frame.id);
    if (t === 'put') return store(id, Buffer.from(String(frame.data), 'base64'));
    if (t === 'get') return { t: 'get-res', rid, data: chunks.get(id)?.toString('base64') };
    if (t === 'have') return { t: 'have-res', rid, has: chunks.get(id) !== undefined };
    if (t === 'delete') return remove(id);
    if (t !== 'audit') return undefined;
    const [offset, length] = [Number(frame.offset), Number(frame.len)];
    const part = chunks.get(id)?.subarray(offset, offset + length);
    return { t: 'audit-res', rid, hash: part && bytesToHex(blake3(part)) };
  }

  function hear(data: Buffer): void {
    const frame = JSON.parse(data.toString()) as Frame;
    const answer = answerTo(frame);
    const sent = answer && tamper(answer, frame);
    if (sent) send(sent);
    if (answer || frame.t === 'netstats' || frame.t === 'stats') return;
    heard.push(frame);
    for (const one of waiting) if (one.type === frame.t) one.done(frame);
  }

  function connect(): void {
    socket = new WebSocket(`${options.node.replace(/^http/, 'ws')}/drive/v1`);
    socket.on('open', () => {
      const proto = 'tarvesk-drive/1';
      const sig = signText(key, `${proto}|${driveId}|${tarveskId}|${capacityGB}`);
      const hello = { t: 'hello', proto, driveId, tarveskId, capacityGB, sig, version: '1', zone, ...load() };
      send({ ...hello, ...options.hello });
    });
    socket.on('message', hear);
    socket.on('error', () => {});
    socket.on('close', () => {
      if (!isStopped && reconnectMs > 0) setTimeout(connect, reconnectMs);
    });
  }

  const next = (type: string): Promise<Frame> => {
    const known = heard.find((frame) => frame.t === type);
    if (known) return Promise.resolve(known);
    return new Promise((resolve) => {
      const one = {
        type,
        done: (frame: Frame) => {
          waiting.delete(one);
          resolve(frame);
        },
      };
      waiting.add(one);
    });
  };

  connect();
  const reports = setInterval(() => send({ t: 'report', ...load() }), options.reportMs ?? 2000);
  await next('welcome');
  return {
    driveId,
    chunks,
    heard,
    next,
    send,
    async stop() {
      isStopped = true;
      clearInterval(reports);
      if (socket.readyState === WebSocket.CLOSED) return;
      const closed = new Promise((resolve) => socket.once('close', resolve));
      socket.close();
      await closed;
    },
  };
}

if (isMain(import.meta.url)) {
  const { values } = parseArgs({
    options: {
      node: { type: 'string', default: 'http://127.0.0.1:8820' },
      dir: { type: 'string' },
      gb: { type: 'string', default: '1' },
      zone: { type: 'string' },
      account: { type: 'string' },
    },
  });
  const worker = await startWorker({
    node: values.node,
    capacityGB: Number(values.gb),
    reconnectMs: 500,
    ...(values.dir && { dir: values.dir }),
    ...(values.zone && { zone: values.zone }),
    ...(values.account && { tarveskId: values.account }),
  });
  console.log(`drive ${worker.driveId}`);
  process.once('SIGTERM', () => void worker.stop().then(() => process.exit(0)));
}
