/** Stores files that arrive as one stream, and copies of files that are here already. */
import { open } from 'node:fs/promises';
import type { Readable } from 'node:stream';
import { AppError, type Owner } from '@tarvesk/basics';
import { peerPays, userPays } from '../accounts/intake.ts';
import type { Blobs, MediaMeta } from './blobs.ts';
import { blobFile, type StorageCore } from './core.ts';
import { linkOrCopy } from './links.ts';
import { Growth, type MediaReader, openFile, readerOf } from './readers.ts';
import { deleteFile, refusalOf, refuse, removed, type Space } from './space.ts';
import type { MediaTags } from './tags.ts';
import { type Pieces, writeWhole } from './uploads.ts';

export interface Incoming {
  /** Resolves with the id when the file is stored. */
  readonly stored: Promise<string>;
  /** Opens the file for reading while it arrives. */
  open(reader: Owner): Promise<MediaReader>;
  /** How many bytes have arrived. */
  arrived(): number;
}

interface ReceiveOptions extends MediaMeta {
  /** The homeserver that sends the file. */
  origin?: string;
  /** The length that the sender has announced. A file of another length is refused. */
  length?: number;
  /** If the file is stored already, it stays and the new one is dropped. It may have been marked as kept. */
  keepsStored?: boolean;
}

export const streamOps = (core: StorageCore, space: Space, blobs: Blobs) => {
  async function receive(id: string, pieces: Pieces, options: ReceiveOptions = {}): Promise<Incoming> {
    blobs.checkId(id);
    const { length, keepsStored = false, origin, ...meta } = options;
    const payer = origin === undefined ? userPays(meta.owner ?? '') : peerPays(origin);
    const path = space._pickPath();
    const file = blobs.newIncomingFile(path);
    const growth = new Growth();
    const isRemoved = core.removals.watch(id, meta);
    const target = await open(file, 'wx', 0o600).catch(refuse);

    async function writeAll(): Promise<number> {
      let bytes = 0;
      try {
        for await (const piece of pieces) {
          await core.turn(payer.owner);
          if (isRemoved()) throw removed();
          space.reserve(file, piece.length, bytes + piece.length, payer);
          await writeWhole(target, piece, bytes);
          bytes += piece.length;
          growth.grow(piece.length);
        }
        if (length !== undefined && bytes !== length) throw new AppError('Файл пришёл не целиком');
        await target.sync();
        return bytes;
      } finally {
        await target.close();
      }
    }

    async function store(): Promise<string> {
      try {
        const bytes = await writeAll();
        if (isRemoved()) throw removed();
        if (keepsStored && core.index.has(id)) return id;
        blobs.requireRoom(id, bytes, 'Хранилище сервера заполнено');
        return await blobs.adoptFile(id, file, path, bytes, meta);
      } catch (error) {
        growth.fail(error);
        space.giveBack(file);
        throw refusalOf(error);
      } finally {
        space.release(file);
        deleteFile(file);
      }
    }

    const stored = store();
    return {
      stored,
      arrived: () => growth.bytes,
      async open(reader) {
        // Without an announced length the file can only be read when it is complete.
        if (length === undefined) await stored;
        const reading = await openFile(file).catch(async () => {
          // The file is complete, and is being moved to its place.
          await stored;
          return openFile(blobFile(id, core.index.get(id) ?? { path }));
        });
        const { nonce = '', mime = '' } = meta;
        return readerOf({
          meta: { bytes: length ?? core.index.get(id)?.bytes ?? 0, nonce, mime },
          file: reading,
          turn: () => core.turn(reader),
          growth,
        });
      },
    };
  }

  return {
    receive,

    /**
     * Stores a stream. Also when the file is refused, the stream is read to its end: its sender would not read the
     * answer before.
     */
    async putStream(id: string, stream: Readable, options: ReceiveOptions = {}): Promise<string> {
      try {
        const incoming = await receive(id, stream.iterator({ destroyOnReturn: false }), options);
        return await incoming.stored;
      } finally {
        stream.resume();
      }
    },

    /** Stores a file that was uploaded as hex text. */
    async put(id: string, { ciphertext, ...meta }: MediaMeta & { ciphertext: string }): Promise<string> {
      const bytes = Buffer.from(ciphertext, 'hex');
      if (bytes.length * 2 !== ciphertext.length) {
        throw new AppError('Файл повреждён при передаче', { status: 400 });
      }
      return (await receive(id, [bytes], meta)).stored;
    },

    /** Makes a second file with the same content. It stays when the first one is deleted. */
    async copyBlob(id: string, copyId: string, tags: MediaTags = {}, owner = ''): Promise<number> {
      const source = core.index.get(id);
      if (!source) throw new AppError('Медиа не найдено', { status: 404 });
      const { path, bytes, nonce, mime } = source;
      blobs.checkId(copyId);
      blobs.requireRoom(copyId, bytes);
      space.requireShare(userPays(owner), bytes);
      const [from, file] = [blobFile(id, source), blobs.newIncomingFile(path)];
      try {
        // Stored files are replaced and never changed, so both can share their place on the disk.
        await linkOrCopy(from, file);
        await blobs.adoptFile(copyId, file, path, bytes, { nonce, mime, owner, ...tags });
        core.intake.add(userPays(owner), bytes);
        return bytes;
      } catch (error) {
        throw refusalOf(error);
      } finally {
        deleteFile(file);
      }
    },
  };
};
