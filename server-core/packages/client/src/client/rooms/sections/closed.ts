/**
 * That everybody may read a section is not the homeserver's word: texts would be sealed with the key of the whole room. The
 * sealed name of an open section says so, with a trace of each key that the section has had: only its readers can make them.
 * Whoever was away meanwhile knows one of them, though he can't tell any more who has made the later ones.
 */
import { BoundedMap } from '@tarvesk/basics';
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { type Fields, fieldsOf, numberOr, textOr } from '@tarvesk/wire';
import {
  canReadSec,
  ruleOpen,
  SEC_ROLES,
  type SectionRule,
  secById,
  secChain,
  secList,
  secSubtree,
} from '../../../room-rights/index.ts';
import { boundTo, misplaced } from '../../inbound/binding.ts';
import type { Client } from '../../types/client.ts';
import { secKeyRoom } from '../keys/circle.ts';
import { openObject, type RoomKey, sealObject } from '../keys/sealed-object.ts';
import { isClosedSection, type RoomView, type SectionView } from '../room-view.ts';

const MAX_KNOWN = 1000;
/** Homeservers store a name of 2 KB. */
const MAX_TRACES = 30;
const TRACE_LENGTH = 24;

type Rule = Partial<SectionRule>;

/** With the trace of a key that it has: a new device can't always tell who has given those that the homeserver keeps. */
export type ClosedRule = Rule & { readonly trace?: string };

export interface ClosedSections {
  /** The view, in which a section that this device knows as closed stays so until one of its readers opens it. */
  keepClosed(room: RoomView): RoomView;
  /** The section and all below it are now as in this view, by the user's own word: the homeserver may deny it. */
  noteOwnChange(room: RoomView, sec: string): void;
  /** What the name of an open section carries; null where nobody ever needed it. */
  proofOfOpening(room: RoomView, sec: string): (Fields & { readonly traces: string }) | null;
}

const traceOf = (keyRoom: string, hex: string): string =>
  bytesToHex(sha256(utf8(`${hex} opens ${keyRoom}`))).slice(0, TRACE_LENGTH);

const rankOf = ({ minRole = 'member' }: Rule): number => SEC_ROLES.indexOf(minRole);

/** The strictest rule up to the main chat. */
const ruleOf = (room: RoomView, sec: string): Rule =>
  secChain(room, sec)
    .map(({ rule }) => rule ?? {})
    .reduce((one, other) => (rankOf(other) > rankOf(one) ? other : one));

export function closedSections(c: Client): ClosedSections {
  /** At the homeserver's word: without any keys a section may never have been closed. */
  const seen = new BoundedMap<string, Rule>({ max: MAX_KNOWN });

  /** The newest that a reader has certainly made. */
  function ownKey(keyRoom: string): RoomKey | null {
    return c.rooms.keys.proven(keyRoom).at(-1) ?? null;
  }

  function keep(keyRoom: string, rule: Rule): void {
    const known = c.closedSections.get(keyRoom);
    const key = ownKey(keyRoom);
    const trace = key ? traceOf(keyRoom, key.hex) : known?.trace;
    // Later devices of the user have to know it too.
    if (!known || known.trace !== trace) c.epoch.backupSoon();
    c.closedSections.set(keyRoom, { ...rule, ...(trace && { trace }) });
  }

  /** Everybody may read it from now on. */
  function letOpen(keyRoom: string): void {
    seen.delete(keyRoom);
    c.closedSections.delete(keyRoom);
  }

  function isOpened(room: RoomView, section: SectionView, { trace }: ClosedRule): boolean {
    const keyRoom = secKeyRoom(room.id, section.id);
    const key = ownKey(keyRoom);
    const { epoch, ct, nonce, traces } = fieldsOf(c.secMeta(room.id, section)?.proof);
    // A word from before the section was closed again lacks the keys since then, whoever has made them.
    const later = Object.entries(c.rooms.keys.of(keyRoom))
      .filter(([name]) => Number(name) > (key?.epoch ?? 0))
      .slice(-MAX_TRACES);
    const all = [key ? traceOf(keyRoom, key.hex) : trace, ...later.map(([, hex]) => traceOf(keyRoom, hex))];
    if (all.every((one) => one && textOr(traces, '').includes(one))) return true;
    // Earlier versions say it under the newest key alone.
    if (!key || later.length > 0 || numberOr(epoch, 0) !== key.epoch) return false;
    const proof = openObject(key.hex, textOr(nonce, ''), textOr(ct, ''));
    return proof?.open === true && !misplaced(proof, { sec: keyRoom });
  }

  function known(room: RoomView, section: SectionView): SectionView {
    const keyRoom = secKeyRoom(room.id, section.id);
    const hasKeys = c.rooms.keys.has(keyRoom);
    if (isClosedSection(room, section.id)) {
      if (!canReadSec(room, section.id, c.userId)) return section;
      const rule = ruleOf(room, section.id);
      seen.set(keyRoom, rule);
      if (hasKeys) keep(keyRoom, rule);
      return section;
    }
    const rule: ClosedRule | undefined =
      c.closedSections.get(keyRoom) ?? (hasKeys ? seen.get(keyRoom) : undefined);
    if (!rule || ruleOpen(rule)) return section;
    if (isOpened(room, section, rule)) {
      letOpen(keyRoom);
      return section;
    }
    // Who read there once, and may again as the homeserver says, gets today's key, and by that the proof.
    const { minRole = 'member', allow = [] } = rule;
    return { ...section, rule: { minRole, allow: [...new Set([...allow, c.userId])] }, isToldOpen: true };
  }

  return {
    keepClosed: (room) =>
      secList(room).length > 0
        ? { ...room, sections: secList(room).map((section) => known(room, section)) }
        : room,

    noteOwnChange(room, sec) {
      for (const id of secSubtree(room, sec)) {
        const keyRoom = secKeyRoom(room.id, id);
        if (!isClosedSection(room, id)) letOpen(keyRoom);
        else if (canReadSec(room, id, c.userId)) keep(keyRoom, ruleOf(room, id));
      }
    },

    proofOfOpening(room, sec) {
      const keyRoom = secKeyRoom(room.id, sec);
      const key = isClosedSection(room, sec) ? null : ownKey(keyRoom);
      if (!key) return null;
      // Whoever was away may lack later keys: what was said with them stays.
      const section = secById(room, sec);
      const said = fieldsOf(section && c.secMeta(room.id, section)?.proof);
      const known = textOr(said.traces, '');
      const own = Object.values(c.rooms.keys.of(keyRoom)).map((hex) => traceOf(keyRoom, hex));
      const traces = known + own.filter((trace) => !known.includes(trace)).join('');
      const isLater = numberOr(said.epoch, 0) > key.epoch;
      return {
        ...(isLater ? said : sealObject(boundTo({ open: true }, { sec: keyRoom }), key)),
        traces: traces.slice(-MAX_TRACES * TRACE_LENGTH),
      };
    },
  };
}
