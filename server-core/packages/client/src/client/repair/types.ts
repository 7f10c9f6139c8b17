/** Repair of broken sessions and signed rekey signals. */
import type { Device } from '../devices/types.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';

export interface RepairMembers {
  _reest: Map<string, number>;

  _noteLost(peerId: string, msgId: string): void;
  /** The newest 200 to ask for: call `_forgetLost` once the peer has been asked. */
  _takeLost(peerId: string): string[];
  /** For a minute. What has not come by then is asked for again, a few times. */
  _forgetLost(peerId: string, msgIds: readonly string[]): void;
  _maybeReestablish(peerId: string | null, deviceId: string | null, roomId: string | null): void;
  _doReestablish(peerId: string, deviceId: string | null): void;
  _flushReest(): void;
  resetPeerSessions(peerId: string): Promise<boolean>;
  /** True when at least one signal was accepted. */
  _rekeyRequest(peerId: string, want?: readonly string[]): Promise<boolean>;
  _rkNote(env: ReceivedEnvelope): void;
  _rekeyAuthOk(peerId: string, devices: readonly Device[]): Promise<boolean>;
  _onRekeyRequest(peerId: string, want?: readonly string[]): Promise<void>;
}
