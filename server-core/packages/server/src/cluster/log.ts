/**
 * One node's copy of the journal that the nodes of a cluster share. Each user has an owner, the node that numbers the
 * user's entries.
 */
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';

export interface JournalEntry {
  /** The entry's id: the id of the node that made the entry, ":" and that node's counter. */
  readonly lid: string;
  /** The node that made the entry: the user's owner. */
  readonly origin: string;
  readonly user: string;
  readonly kind: string;
  /** The entry's number among those of its user, given by the owner. */
  readonly seq: number;
  readonly msgId: string | null;
  readonly data: unknown;
  readonly ts: number;
}

export interface NewEntry {
  user: string;
  kind: string;
  msgId?: string | null;
  data?: unknown;
  ts?: number;
}

const hashOf = (node: string, user: string): string => bytesToHex(sha256(utf8(`${node}\0${user}`)));

/** The node that owns a user. All nodes get the same answer. When one leaves the list, only its users move. */
export function ownerOf(user: string, nodeIds: readonly string[]): string | null {
  let owner: string | null = null;
  let greatest = '';
  for (const id of nodeIds) {
    const hash = hashOf(id, user);
    if (hash > greatest) [owner, greatest] = [id, hash];
  }
  return owner;
}

/** The journal, in memory only. A node that was restarted gets the entries back from the others. */
export class Wal {
  readonly nodeId: string;
  readonly entries = new Map<string, JournalEntry>();
  readonly msgIds = new Map<string, JournalEntry>();
  readonly userSeq = new Map<string, number>();
  readonly #now: () => number;
  #made: number;

  constructor(nodeId: string, now: () => number = Date.now) {
    this.nodeId = nodeId;
    this.#now = now;
    // The node's counter starts at the present time. If it started at 1 after each restart, new entries would get ids
    // that other nodes know already, and those nodes would drop them.
    this.#made = now() * 1000;
  }

  appendAuthoritative({ user, kind, msgId = null, data = null, ts = this.#now() }: NewEntry): JournalEntry {
    const entry: JournalEntry = {
      lid: `${this.nodeId}:${++this.#made}`,
      origin: this.nodeId,
      user,
      kind,
      seq: (this.userSeq.get(user) ?? 0) + 1,
      msgId,
      data,
      ts,
    };
    this.apply(entry);
    return entry;
  }

  /** Adds an entry to this node's copy. False when the entry, or its message, is known already. */
  apply(entry: JournalEntry): boolean {
    const { lid, msgId, user, seq } = entry;
    if (!lid || this.entries.has(lid)) return false;
    // An entry is kept even if another entry has brought its message before, so that the journals of all nodes become
    // the same.
    this.entries.set(lid, entry);
    if (msgId && this.msgIds.has(msgId)) return false;
    if (msgId) this.msgIds.set(msgId, entry);
    this.userSeq.set(user, Math.max(seq, this.userSeq.get(user) ?? 0));
    return true;
  }

  has(lid: string): boolean {
    return this.entries.has(lid);
  }

  digest(): string[] {
    return [...this.entries.keys()];
  }

  /** The entries that this node has and another one lacks. `lids` are the ids of the other node's entries. */
  missing(lids: readonly unknown[]): JournalEntry[] {
    const held = new Set(lids);
    return [...this.entries.values()].filter(({ lid }) => !held.has(lid));
  }

  /** The ids of all entries as one text, to compare two journals. */
  snapshot(): string {
    return this.digest().sort().join('|');
  }
}
