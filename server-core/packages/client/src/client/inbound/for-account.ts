/**
 * What others wrote while the user had no device. It is sealed for his account, whose keys each new device gets, and brings the
 * beginning of its session along: it opens at any time, whoever is away.
 */
import { BoundedMap, inParallel, within } from '@tarvesk/basics';
import { acceptSession, type RatchetSession } from '@tarvesk/crypto';
import { type Fields, isFields } from '@tarvesk/wire';
import { fetchSenderKey } from '../epoch/share.ts';
import type { Client } from '../types/client.ts';
import type { FeedRow, ReceivedEnvelope } from '../types/envelope.ts';
import { unbound } from './binding.ts';
import { open } from './ratchet.ts';

const SESSIONS_MAX = 50;
const WORKERS = 6;
/** A silent homeserver must not hold up the history. */
const PATIENCE_MS = 3000;

const isForAccount = ({ from, to, toDevice, handshake }: ReceivedEnvelope): boolean =>
  !toDevice && handshake !== undefined && from !== to;

/** Brings the keys by which `forAccount` knows the authors of these rows. */
export async function meetAuthors(c: Client, rows: readonly FeedRow[]): Promise<void> {
  const authors = new Set(rows.flatMap(({ envelope }) => (isForAccount(envelope) ? [envelope.from] : [])));
  const unknown = [...authors].filter((from) => !c.devices.learnt(from).account);
  const met = inParallel(unknown, WORKERS, (from) => fetchSenderKey(c, from).catch(() => {}));
  await within(PATIENCE_MS, met);
}

function tryOpen(session: RatchetSession, env: ReceivedEnvelope): unknown {
  try {
    return open(session, env);
  } catch {
    return null;
  }
}

/** Opens such a message of the stored history, and leaves the live sessions alone. Null: it is none, or not its author's. */
export function forAccount(c: Client): (env: ReceivedEnvelope) => Fields | null {
  /** To begin one takes a browser 10 ms, and each forgets the keys of what it has opened. */
  const sessions = new BoundedMap<string, RatchetSession>({ max: SESSIONS_MAX });

  function read(env: ReceivedEnvelope): unknown {
    const { from, handshake } = env;
    const { identity, preKeys } = c;
    if (!handshake || !identity || !preKeys || handshake.identityKey !== c.epoch.senderKey(from)) return null;
    const name = `${handshake.identityKey}|${handshake.ephemeralKey}`;
    const known = sessions.get(name);
    const obj = known && tryOpen(known, env);
    if (obj) return obj;
    const begun = acceptSession(identity, preKeys.privateState, handshake);
    sessions.set(name, begun);
    return tryOpen(begun, env);
  }

  return (env) => {
    const obj = isForAccount(env) && read(env);
    return isFields(obj) ? unbound(c, obj, env, () => true) : null;
  };
}
