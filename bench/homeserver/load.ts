/** Puts the load of many clients on a server, from several threads. */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { User } from './process.ts';

export interface Pair {
  readonly sender: User;
  readonly recipient: User;
}

/** Pairs each sender with the recipient at the same place of the other list. */
export const pairUp = (senders: readonly User[], recipients: readonly User[]): Pair[] =>
  senders.flatMap((sender, index) => {
    const recipient = recipients[index];
    return recipient ? [{ sender, recipient }] : [];
  });

interface LoadOptions {
  readonly port: number;
  /** The port of the recipients' homeserver, if that is another one. */
  readonly recipientPort?: number;
  readonly pairs: readonly Pair[];
  readonly seconds: number;
  readonly warmUpSeconds: number;
  /** Messages a second of each sender; without it each posts again as soon as it is answered. */
  readonly rate?: number;
  readonly text: string;
}

export interface LoadTask extends LoadOptions {
  /** Four hex digits that keep the message ids of the threads apart. */
  readonly id: string;
}

export interface LoadResult {
  answered: number;
  received: number;
  /** Milliseconds from the post to the recipient's frame. */
  delays: number[];
}

const THREADS = 5;
let runs = 0;

export async function putLoad(options: LoadOptions): Promise<LoadResult> {
  const results = await Promise.all(
    Array.from({ length: THREADS }, async (_, thread): Promise<LoadResult> => {
      const pairs = options.pairs.filter((_pair, index) => index % THREADS === thread);
      const id = (runs++).toString(16).padStart(4, '0');
      const worker = new Worker(new URL('load-worker.ts', import.meta.url), {
        workerData: { ...options, pairs, id },
      });
      const [result] = await once(worker, 'message');
      return result;
    }),
  );
  return {
    answered: results.reduce((sum, { answered }) => sum + answered, 0),
    received: results.reduce((sum, { received }) => sum + received, 0),
    delays: results.flatMap(({ delays }) => delays),
  };
}
