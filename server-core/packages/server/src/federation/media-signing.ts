/**
 * Signs the files that other homeservers fetch from this one. Homeservers released before 2027 ask for the signature
 * once they have the last byte, and keep no file without one.
 */
import { createHash } from 'node:crypto';
import { BoundedMap, HOUR_MS } from '@tarvesk/basics';
import { signText } from '@tarvesk/network';
import type { ServerIdentity } from '../identity.ts';

/** The headers that the receiver keeps with the file. They are signed too. */
const TAGS = ['x-nonce', 'x-drive-days', 'x-room', 'x-dm'];
const MAX_FILES = 10_000;

interface SentFile {
  readonly id: string;
  /** The homeserver that fetches the file. */
  readonly asker: string;
  readonly bytes: number;
  readonly headers: Readonly<Record<string, unknown>>;
}

export function createMediaSigning(identity: Pick<ServerIdentity, 'edPriv'>, now: () => number) {
  const signatures = new BoundedMap<string, string>({ max: MAX_FILES, ttlMs: HOUR_MS, now });
  return {
    mediaProof: (id: string, asker: string): string | undefined => signatures.get(`${asker} ${id}`),

    /** Passes the file's pieces on. Signs the whole file when the last piece comes. */
    async *signing({ id, asker, bytes, headers }: SentFile, pieces: AsyncIterable<Uint8Array>) {
      const [sum, message] = [createHash('sha256'), headers['x-msg']];
      const tags = [
        ...TAGS.map((name) => String(headers[name] ?? '')),
        ...(message ? [String(message)] : []),
      ];
      let left = bytes;
      for await (const piece of pieces) {
        sum.update(piece);
        left -= piece.length;
        // The signature is ready before the last piece leaves, since the receiver asks for it right after that.
        if (left === 0) {
          const text = `tarvesk/media/v1|${JSON.stringify([id, ...tags])}|${sum.digest('hex')}`;
          signatures.set(`${asker} ${id}`, signText(identity.edPriv, text));
        }
        yield piece;
      }
    },
  };
}
