/** The members that repair broken sessions and bring back lost messages. */
import type { Device } from '../devices/types.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';

/** The members that host apps call. */
export interface RepairMembers {
  /** Starts all sessions with a peer anew. For users whose messages from that peer stay unreadable. */
  resetPeerSessions(peerId: string): Promise<boolean>;
  /** Answers a "rekey" event. The library does so by itself, so a host need not call this. */
  _onRekeyRequest(peerId: string, want?: readonly string[]): Promise<void>;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface SessionRepair {
  renewedAt: Map<string, number>;

  /**
   * Asks the peer for lost messages: with the first message of a new session, or else with a signal that asks the peer to
   * start one. Only one side may start a session, or the two would swap handshakes for ever.
   */
  ask(peerId: string, mayStart?: boolean): Promise<void>;
  noteLost(peerId: string, msgId: string): void;
  /**
   * The ids of lost messages to ask a peer for now, at most 200. One that has not come a minute later is asked for again, a
   * few times.
   */
  takeLost(peerId: string): string[];
  /** Asks all peers for lost messages. Resolves with the number of questions that are left. */
  askForLost(): Promise<number>;
  renewSession(peerId: string | null, deviceId: string | null, roomId: string | null): void;
  renewNow(peerId: string, deviceId: string | null): void;
  renewDeferred(): void;
  /** Asks the peer's devices to start new sessions. True when at least one signal was sent. */
  requestRekey(peerId: string, want?: readonly string[]): Promise<boolean>;
  noteSignal(env: ReceivedEnvelope): void;
  isSignalGenuine(peerId: string, devices: readonly Device[]): Promise<boolean>;
  answerRekey(peerId: string, want?: readonly string[]): Promise<void>;
}
