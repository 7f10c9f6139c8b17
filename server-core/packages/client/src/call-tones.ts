/** Tones that a caller hears while a call is set up: one pitch in three rhythms. */

export const TONE_FREQ = 425;

/** Milliseconds of sound and of silence. The app repeats both until the call's status changes. */
export const CALL_TONES = {
  ringback: { on: 1000, off: 4000 },
  busy: { on: 350, off: 350 },
  congestion: { on: 175, off: 175 },
} as const;

export type CallTone = keyof typeof CALL_TONES;

const TONES: ReadonlyMap<string, CallTone> = new Map<string, CallTone>([
  ...(['ringing', 'calling'] as const).map((status) => [status, 'ringback'] as const),
  ...(['busy', 'offline', 'noanswer', 'declined'] as const).map((status) => [status, 'busy'] as const),
  ...(['error', 'failed', 'unreachable', 'network'] as const).map(
    (status) => [status, 'congestion'] as const,
  ),
]);

/** The tone for a call's status; null: none is played. */
export const toneFor = (status: unknown): CallTone | null => TONES.get(String(status ?? '')) ?? null;
