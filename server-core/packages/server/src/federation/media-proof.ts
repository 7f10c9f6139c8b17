/** What a homeserver signs of a file that it has just handed to another one, which keeps no copy that differs. */
import { createHash, type Hash } from 'node:crypto';
import { AppError, BoundedMap, HOUR_MS, OLD_RELEASES_UNTIL } from '@tarvesk/basics';
import { isSignedText, signText } from '@tarvesk/network';
import { FEDERATION, fieldsOf, nonEmpty, withQuery } from '@tarvesk/wire';
import type { ServerIdentity } from '../identity.ts';
import type { FederationGet } from './ask-home.ts';
import type { PeerKeys } from './peer-keys.ts';

const MAX_PROOFS = 10_000;
const ANSWER_MS = 10_000;

interface ProofNeeds {
  identity: Pick<ServerIdentity, 'edPriv'>;
  fedKeyOf: PeerKeys['fedKeyOf'];
  ask: FederationGet;
  now: () => number;
}

/** What the receiver keeps with the file. */
const TAGS = ['x-nonce', 'x-drive-days', 'x-room', 'x-dm'];

interface SentFile {
  /** As the origin names it. */
  readonly id: string;
  /** The homeserver that asks. Older ones don't say so, and are told no message. */
  readonly asker: string;
  /** Those that travel with its bytes. */
  readonly headers: Readonly<Record<string, unknown>>;
}

function textOf({ id, headers }: SentFile, sum: Hash): string {
  const message = headers['x-msg'] ? [String(headers['x-msg'])] : [];
  const tags = [...TAGS.map((name) => String(headers[name] ?? '')), ...message];
  return `tarvesk/media/v1|${JSON.stringify([id, ...tags])}|${sum.digest('hex')}`;
}

/** The same pieces. */
export async function* summed<Piece extends Uint8Array>(
  pieces: Iterable<Piece> | AsyncIterable<Piece>,
  sum: Hash | undefined,
): AsyncGenerator<Piece> {
  for await (const piece of pieces) {
    sum?.update(piece);
    yield piece;
  }
}

export function createMediaProof({ identity, fedKeyOf, ask, now }: ProofNeeds) {
  const proofs = new BoundedMap<string, string>({ max: MAX_PROOFS, ttlMs: HOUR_MS, now });

  async function isProven(origin: string, file: SentFile, text: string): Promise<boolean> {
    const path = withQuery(`${FEDERATION}media-proof`, { id: file.id, for: file.asker });
    const answer = await ask(origin, path, ANSWER_MS);
    const proof = nonEmpty(fieldsOf(answer?.data).proof);
    // Older homeservers sign nothing of their files.
    if (!proof) return now() < OLD_RELEASES_UNTIL;
    for (const isFresh of [false, true]) {
      const key = await fedKeyOf(origin, isFresh);
      if (key && isSignedText(key, proof, text)) return true;
    }
    return false;
  }

  return {
    mediaProof: (id: string, asker: string): string | undefined => proofs.get(`${asker} ${id}`),

    /** The same pieces. The last one leaves when the proof is there: its receiver asks for that at once. */
    async *provingSent(
      file: SentFile & { bytes: number },
      pieces: AsyncIterable<Uint8Array>,
    ): AsyncGenerator<Uint8Array> {
      const sum = createHash('sha256');
      let left = file.bytes;
      for await (const piece of pieces) {
        sum.update(piece);
        left -= piece.length;
        if (left === 0) proofs.set(`${file.asker} ${file.id}`, signText(identity.edPriv, textOf(file, sum)));
        yield piece;
      }
    },

    /** The same pieces. Fails at their end when the origin has sent others. */
    async *asSent<Piece extends Uint8Array>(
      origin: string,
      file: SentFile,
      pieces: AsyncIterable<Piece>,
    ): AsyncGenerator<Piece> {
      const sum = createHash('sha256');
      yield* summed(pieces, sum);
      if (!(await isProven(origin, file, textOf(file, sum)))) throw new AppError('файл повреждён в пути');
    },
  };
}

export type MediaProof = ReturnType<typeof createMediaProof>;
