/** Decides which incoming messages make a sound: the longer they come in a row, the longer the pauses between two sounds. */
export const SOUND_STEPS: readonly number[] = [15_000, 30_000, 60_000, 120_000];
/** After this time without a message, the pauses between sounds are short again. */
export const SOUND_RESET_MS = 120_000;

export interface SoundGateState {
  readonly step: number;
  readonly quietUntil: number;
  readonly lastMsgAt: number;
}

export interface SoundGate {
  /**
   * Whether a message makes a sound. The host asks this for each one that may ring. `force`: the message mentions the
   * user, and always rings.
   */
  shouldRing(options?: { readonly force?: boolean }): boolean;
  state(): SoundGateState;
  reset(): void;
}

interface SoundGateOptions {
  readonly steps?: readonly number[];
  readonly resetMs?: number;
  readonly now?: () => number;
}

const AT_REST: SoundGateState = { step: 0, quietUntil: 0, lastMsgAt: 0 };

export function createSoundGate({
  steps = SOUND_STEPS,
  resetMs = SOUND_RESET_MS,
  now = Date.now,
}: SoundGateOptions = {}): SoundGate {
  let state = AT_REST;

  function shouldRing({ force = false }: { readonly force?: boolean } = {}): boolean {
    const at = now();
    // A clock that was put back begins a new row of messages, else the device would stay silent until the old time comes again.
    const rested = state.lastMsgAt !== 0 && Math.abs(at - state.lastMsgAt) > resetMs;
    const { step, quietUntil } = rested ? AT_REST : state;
    const rings = force || at >= quietUntil;
    state = rings
      ? { step: Math.min(step + 1, steps.length - 1), quietUntil: at + (steps[step] ?? 0), lastMsgAt: at }
      : { step, quietUntil, lastMsgAt: at };
    return rings;
  }

  return {
    shouldRing,
    state: () => state,
    reset: () => {
      state = AT_REST;
    },
  };
}
