/** One file on its way, sent or fetched by a thread of its own. */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

export interface Transfer {
  readonly port: number;
  readonly token: string;
  /** The file's size, a multiple of 2 MiB. */
  readonly bytes: number;
  /**
   * How the file travels: "upload" sends it in parts, "uploads" does so again and again, "stream" sends it in one piece
   * to `path`.
   */
  readonly kind: 'upload' | 'uploads' | 'stream' | 'download';
  readonly path?: string;
}

const start = (transfer: Transfer): Worker =>
  new Worker(new URL('transfers-worker.ts', import.meta.url), { workerData: transfer });

/** Sends or fetches one file. `rate` is in MiB a second. */
export async function carry(transfer: Transfer): Promise<{ result: string; rate: number }> {
  const [outcome] = await once(start(transfer), 'message');
  return outcome;
}

/** Uploads files until it is stopped. */
export function keepUploading(transfer: Omit<Transfer, 'kind'>): { stop(): Promise<unknown> } {
  const worker = start({ ...transfer, kind: 'uploads' });
  return { stop: () => worker.terminate() };
}
