/** Reads a file piece by piece from any position, also while the file still arrives. */
import { type FileHandle, open } from 'node:fs/promises';
import { AppError } from '@tarvesk/basics';

export interface MediaReader {
  readonly bytes: number;
  readonly nonce: string;
  readonly mime: string;
  /** Reads as many bytes as `target` takes and the file has, and gives their number. */
  read(target: Uint8Array, position: number): Promise<number>;
  close(): Promise<void>;
}

/** Something that arrives piece by piece, while readers wait for it. */
export class Arriving {
  #error: unknown;
  #waiting: (() => void)[] = [];

  get error(): unknown {
    return this.#error;
  }

  fail(error: unknown): void {
    this.#error ??= error;
    this.changed();
  }

  protected changed(): void {
    for (const goOn of this.#waiting.splice(0)) goOn();
  }

  /** Waits until `isHere` is true. Fails when the arrival has failed. */
  protected async until(isHere: () => boolean): Promise<void> {
    while (!isHere()) {
      if (this.#error) throw this.#error;
      await new Promise<void>((goOn) => this.#waiting.push(goOn));
    }
  }
}

/** How much of a file has arrived. */
export class Growth extends Arriving {
  #bytes = 0;

  get bytes(): number {
    return this.#bytes;
  }

  grow(bytes: number): void {
    this.#bytes += bytes;
    this.changed();
  }

  /** Waits until more than `position` bytes are here, and gives how many more. */
  async beyond(position: number): Promise<number> {
    await this.until(() => this.#bytes > position);
    return this.#bytes - position;
  }
}

interface ReaderOptions {
  readonly meta: Pick<MediaReader, 'bytes' | 'nonce' | 'mime'>;
  readonly file: FileHandle;
  readonly turn: () => Promise<void>;
  readonly growth?: Pick<Growth, 'beyond'>;
}

export function readerOf({ meta, file, turn, growth }: ReaderOptions): MediaReader {
  return {
    ...meta,
    async read(target, position) {
      const ready = growth ? await growth.beyond(position) : meta.bytes - position;
      await turn();
      const wanted = Math.min(target.length, ready);
      let done = 0;
      while (done < wanted) {
        const { bytesRead } = await file.read(target, done, wanted - done, position + done);
        if (bytesRead === 0) throw new AppError('Файл на диске короче, чем был сохранён');
        done += bytesRead;
      }
      return done;
    },
    close: () => file.close(),
  };
}

const PIECE = 256 * 1024;

/** Gives the file from `start` to `end`, the last byte, in pieces. Each piece is valid until the next one is read. */
export async function* piecesOf(reader: MediaReader, start: number, end: number): AsyncGenerator<Buffer> {
  // All pieces share one buffer. With a new one for each, many downloads at once would fill the memory.
  const buffer = Buffer.allocUnsafeSlow(Math.min(PIECE, end + 1 - start));
  for (let at = start; at <= end; ) {
    const length = await reader.read(buffer.subarray(0, end + 1 - at), at);
    yield buffer.subarray(0, length);
    at += length;
  }
}

export const openFile = (path: string): Promise<FileHandle> => open(path, 'r');
