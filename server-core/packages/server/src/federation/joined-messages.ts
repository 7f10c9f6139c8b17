/**
 * Joins messages that leave for one homeserver at the same moment into one request. Sent alone, each would need a
 * signature and an answer of its own. If one of them is refused, the others still arrive.
 */
import type { BoundedMap } from '@tarvesk/basics';
import { shareCanonicalBytes } from '@tarvesk/crypto/canonical-json';
import { isSuccess } from '@tarvesk/platform';
import { asText, type Fields, fieldsOf, homeOf } from '@tarvesk/wire';
import type { Rules } from '../rules.ts';
import { type Attempt, type Outcome, POST_TIMEOUT_MS, SEND, SEND_MANY, VERDICT } from './attempt.ts';

/** How many messages may share a request. The receiver stores them in one transaction. */
export const MAX_JOINED = 64;
/**
 * How many bytes a shared request may have. A larger one would wait at its receiver until other large requests are
 * read.
 */
const MAX_BYTES = 60 * 1024;

interface Leaving {
  readonly envelope: Fields;
  readonly alone: () => Promise<Outcome>;
  readonly done: (outcome: Outcome | Promise<Outcome>) => void;
}

interface Batch {
  bytes: number;
  readonly messages: Leaving[];
}

export function createJoinedMessages(
  { sign, post, outcomeOf, silenceOf }: Attempt,
  { isOurDomain }: Pick<Rules, 'isOurDomain'>,
  lacking: BoundedMap<string, true>,
): (domain: string, envelope: Fields, alone: () => Promise<Outcome>) => Promise<Outcome> {
  const batches = new Map<string, Batch>();

  /**
   * Sends the messages in one request, and returns the outcome of each in the same order. Null when each has to be sent
   * alone.
   */
  async function send(
    domain: string,
    speaker: string,
    messages: readonly Leaving[],
  ): Promise<Outcome[] | null> {
    const envelopes = messages.map(({ envelope }) => envelope);
    // The messages are turned into bytes only once, for the signature and for the request.
    shareCanonicalBytes(envelopes);
    const signed = sign(domain, SEND_MANY, { envelopes }, speaker);
    try {
      const limits = { timeoutMs: POST_TIMEOUT_MS, ...VERDICT };
      const { status, data } = await post(domain, SEND_MANY, signed, limits);
      const { results } = fieldsOf(data);
      if (isSuccess(status) && Array.isArray(results))
        return messages.map((_message, index) => {
          const answer = fieldsOf(results[index]);
          // If the answer has no result for a message, its status is no number, and the message is tried again.
          return outcomeOf(domain, SEND, { status: Number(answer.status), data: fieldsOf(answer.data) });
        });
      if (status === 404) lacking.set(domain + SEND_MANY, true);
      return null;
    } catch (error) {
      const silence = silenceOf(domain, error);
      return messages.map(() => silence);
    }
  }

  async function leave(domain: string, speaker: string, batch: Batch): Promise<void> {
    const key = `${domain} ${speaker}`;
    if (batches.get(key) === batch) batches.delete(key);
    const { messages } = batch;
    // If the shared request can't be signed, each message is sent alone, so that only the faulty one fails.
    const outcomes = messages.length > 1 ? await send(domain, speaker, messages).catch(() => null) : null;
    for (const [index, { alone, done }] of messages.entries()) done(outcomes?.[index] ?? alone());
  }

  return (domain, envelope, alone) => {
    const speaker = homeOf(asText(envelope.roomId || envelope.from));
    // A message for a room on another homeserver is sent alone. Its receiver asks the room's homeserver whether the
    // sender is a member, and other messages would have to wait for the answer.
    if (!isOurDomain(speaker) || lacking.has(domain + SEND_MANY)) return alone();
    const bytes = Buffer.byteLength(JSON.stringify(envelope));
    const key = `${domain} ${speaker}`;
    return new Promise((done) => {
      let batch = batches.get(key);
      if (!batch || batch.messages.length === MAX_JOINED || batch.bytes + bytes > MAX_BYTES) {
        batch = { bytes: 0, messages: [] };
        batches.set(key, batch);
        setImmediate(leave, domain, speaker, batch);
      }
      batch.bytes += bytes;
      batch.messages.push({ envelope, alone, done });
    });
  };
}
