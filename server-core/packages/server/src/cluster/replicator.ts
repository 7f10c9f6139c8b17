/** One node's part in the shared journal. Each write goes to the user's owner, and each entry reaches every node. */
import { randomHex } from '@tarvesk/crypto/bytes';
import { asText, type Fields, fieldsOf, listOf } from '@tarvesk/wire';
import { type JournalEntry, type NewEntry, ownerOf, Wal } from './log.ts';
import type { NodeChannel } from './transport.ts';

const FORWARD_MS = 5000;
const MIRROR_MS = 3000;
/**
 * Missing entries are sent to another node in messages of about this many characters. Nodes accept much longer ones.
 */
const PUSH_CHARS = 2_000_000;

interface ReplicationOptions {
  readonly id: string;
  readonly nodes: readonly string[];
  readonly transport: Pick<NodeChannel, 'send' | 'onMessage'>;
  /** With 2 or more, another node is asked to keep a copy of a new entry before its writer is answered. */
  readonly rf?: number;
  /** Chooses the node that gets the copy of a new entry. */
  readonly nearest?: (id: string, nodes: readonly string[]) => string | undefined;
  /** Called once for each entry that enters the journal, whether this node or another one has made it. */
  readonly onEntry?: (entry: JournalEntry) => void;
  readonly now?: () => number;
}

interface Written {
  seq: number;
  lid: string;
  acked: true;
}

function readEntry(value: unknown): JournalEntry | null {
  const { lid, origin, user, kind, seq, msgId, data = null, ts } = fieldsOf(value);
  if (typeof lid !== 'string' || typeof user !== 'string' || !Number.isSafeInteger(seq)) return null;
  return {
    lid,
    origin: asText(origin),
    user,
    kind: asText(kind),
    seq: Number(seq),
    msgId: asText(msgId) || null,
    data,
    ts: Number(ts),
  };
}

export function createReplicationNode({
  id,
  nodes,
  transport,
  rf = 2,
  nearest = (self, all) => all.find((node) => node !== self),
  onEntry = () => {},
  now = Date.now,
}: ReplicationOptions) {
  const wal = new Wal(id, now);
  const peers = nodes.filter((node) => node !== id);
  const waiting = new Map<string, (answer: Fields | null) => void>();
  let asked = 0;

  /** Asks another node. Null when no answer came in time. */
  function ask(peer: string, message: Fields, patienceMs: number): Promise<Fields | null> {
    const rid = `r${++asked}-${randomHex(3)}`;
    return new Promise((resolve) => {
      const timer = setTimeout(() => answered(rid, null), patienceMs);
      timer.unref();
      waiting.set(rid, (answer) => {
        clearTimeout(timer);
        resolve(answer);
      });
      transport.send(peer, { ...message, rid, from: id });
    });
  }

  function answered(rid: string, answer: Fields | null): void {
    const resolve = waiting.get(rid);
    waiting.delete(rid);
    resolve?.(answer);
  }

  function announce(entry: JournalEntry): void {
    try {
      onEntry(entry);
    } catch {
      // An entry stays in the journal even if `onEntry` fails, since the journals of all nodes must become the same.
    }
  }

  function gossip(entry: JournalEntry, except: string): void {
    for (const peer of peers) if (peer !== except) transport.send(peer, { t: 'gossip', from: id, entry });
  }

  /**
   * Has another node keep a copy of a new entry. If that node doesn't confirm it, the writer is answered all the same,
   * since every node gets the entry soon.
   */
  async function mirror(entry: JournalEntry): Promise<void> {
    const [first] = peers;
    if (first === undefined || rf <= 1) return;
    const target = nearest(id, nodes);
    await ask(target && target !== id ? target : first, { t: 'store', entry }, MIRROR_MS);
  }

  /**
   * Adds an entry to the journal. A writer who got no answer may send a message again: it is not added twice, and keeps
   * its number.
   */
  function append(entry: NewEntry): JournalEntry {
    const known = entry.msgId && wal.msgIds.get(entry.msgId);
    if (known) return known;
    const made = wal.appendAuthoritative(entry);
    announce(made);
    return made;
  }

  async function spread(entry: JournalEntry): Promise<void> {
    await mirror(entry);
    gossip(entry, id);
  }

  function take(value: unknown): JournalEntry | null {
    const entry = readEntry(value);
    if (!entry || !wal.apply(entry)) return null;
    announce(entry);
    return entry;
  }

  function push(peer: string, entries: readonly JournalEntry[]): void {
    let batch: JournalEntry[] = [];
    let chars = 0;
    for (const entry of entries) {
      const size = JSON.stringify(entry).length;
      if (batch.length > 0 && chars + size > PUSH_CHARS) {
        transport.send(peer, { t: 'ae-push', entries: batch });
        [batch, chars] = [[], 0];
      }
      batch.push(entry);
      chars += size;
    }
    if (batch.length > 0) transport.send(peer, { t: 'ae-push', entries: batch });
  }

  const handlers: Record<string, (from: string, message: Fields) => void> = {
    write(from, { rid, user, kind, msgId, data, ts }) {
      const entry = append({
        user: asText(user),
        kind: asText(kind),
        msgId: asText(msgId) || null,
        data,
        ts: Number(ts) || now(),
      });
      transport.send(from, { t: 'write-ok', rid, seq: entry.seq, lid: entry.lid });
      void spread(entry);
    },
    'write-ok': (_from, answer) => answered(asText(answer.rid), answer),
    store(from, { rid, entry }) {
      const taken = take(entry);
      // The node that made the entry may fail before it has told the others, so this node passes the entry on as well.
      if (taken) gossip(taken, from);
      transport.send(from, { t: 'stored', rid });
    },
    stored: (_from, answer) => answered(asText(answer.rid), answer),
    gossip(from, { entry }) {
      const taken = take(entry);
      if (taken) gossip(taken, from);
    },
    'ae-digest': (from, { lids }) => push(from, wal.missing(listOf(lids))),
    'ae-push': (_from, { entries }) => {
      for (const entry of listOf(entries)) take(entry);
    },
  };
  transport.onMessage((from, message) => {
    const fields = fieldsOf(message);
    const kind = asText(fields.t);
    if (Object.hasOwn(handlers, kind)) handlers[kind]?.(from, fields);
  });

  return {
    wal,
    async write(entry: NewEntry): Promise<Written> {
      const owner = ownerOf(entry.user, nodes) ?? id;
      if (owner === id) {
        const made = append(entry);
        await spread(made);
        return { seq: made.seq, lid: made.lid, acked: true };
      }
      const answer = await ask(owner, { t: 'write', ...entry, ts: entry.ts ?? now() }, FORWARD_MS);
      if (!answer) throw new Error('timeout forward');
      return { seq: Number(answer.seq), lid: asText(answer.lid), acked: true };
    },
    /** Tells another node which entries are here, so that it sends the missing ones. */
    antiEntropy: (peer: string) => transport.send(peer, { t: 'ae-digest', from: id, lids: wal.digest() }),
    peers: (): string[] => [...peers],
    owner: (user: string): string | null => ownerOf(user, nodes),
  };
}
