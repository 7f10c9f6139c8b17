/** Carries sessions, keys and positions of a machine's older state into a fresh login of the same account. */
import type { Client } from '../types/client.ts';
import type { ClientState } from '../types/state.ts';
import { addSeen, deserializeDevice, loadSessions } from './codec.ts';

/** Without this every earlier message of a peer would become unreadable. The object's own entries win. */
function adopt(c: Client, state: ClientState): void {
  c.sessions = new Map([...loadSessions(state.sessions), ...c.sessions]);
  c.pendingHandshake = new Map([...Object.entries(state.pendingHandshake ?? {}), ...c.pendingHandshake]);
  c._peerIdk = { ...state.peerIdk, ...c._peerIdk };
  c.verified = { ...state.verified, ...c.verified };
  c.pins = { ...state.pins, ...c.pins };
  c.channelKeys = { ...state.channelKeys, ...c.channelKeys };

  if (state.device && !c.deviceIdentity && c.identity) {
    Object.assign(c, deserializeDevice(state.device, c.identity.pgp, c.name, c.userId));
    c.deviceId ??= state.deviceId;
  }
  adoptPositions(c, state);
  c._ekLoad(state.ek);
}

function adoptPositions(c: Client, state: ClientState): void {
  const ackSeq = state.ackSeq ?? state.cursor ?? 0;
  c.ackSeq = Math.max(c.ackSeq ?? 0, ackSeq);
  c.cursor = Math.max(c.cursor, state.cursor ?? 0);
  if (c.deviceId) c.cursor = Math.min(c.cursor, c.ackSeq);
  addSeen(c, state.seen);
  for (const [kind, id] of Object.entries(state.qack ?? {})) {
    const queue = kind as keyof Client['qack'];
    c.qack[queue] = Math.max(c.qack[queue] ?? 0, id);
  }
}

export function adoptSessionsFrom(c: Client, state: ClientState | null | undefined): boolean {
  if (!state || state.userId !== c.userId) return false;
  try {
    adopt(c, state);
    return true;
  } catch {
    // A damaged old state must not spoil the new login; what was adopted before stays useful.
    return false;
  }
}
