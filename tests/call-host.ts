/** An app in a call. It sends frames that tell when they were sent, and notes those of the other side. */
import type { Call } from '@tarvesk/client/call';

const AUDIO = 1;
const VIDEO = 2;
const AUDIO_MS = 20;
const AUDIO_BYTES = 144;
const VIDEO_EVERY = 2;
const KEYFRAME_EVERY = 50;

interface Heard {
  readonly number: number;
  readonly delayMs: number;
  readonly at: number;
}

export interface Talk {
  readonly audio: readonly Heard[];
  readonly video: readonly Heard[];
  /** How many frames were sent so far. */
  readonly sent: { audio: number; video: number };
  hear(payload: Uint8Array): void;
  speak(call: Call, options?: { readonly video?: boolean }): void;
  stop(): void;
  /** The longest silence after `since`, up to the latest frame. */
  longestGapMs(since: number): number;
}

const frame = (kind: number, number: number, bytes: number): Uint8Array => {
  const payload = new Uint8Array(bytes);
  const view = new DataView(payload.buffer);
  view.setUint8(0, kind);
  view.setUint32(1, number);
  view.setFloat64(5, performance.now());
  return payload;
};

export function talk(): Talk {
  const audio: Heard[] = [];
  const video: Heard[] = [];
  const sent = { audio: 0, video: 0 };
  let timer: NodeJS.Timeout | undefined;

  return {
    audio,
    video,
    sent,
    hear(payload) {
      const view = new DataView(payload.buffer, payload.byteOffset, payload.length);
      const at = performance.now();
      const heard = { number: view.getUint32(1), delayMs: at - view.getFloat64(5), at };
      (view.getUint8(0) === AUDIO ? audio : video).push(heard);
    },
    speak(call, { video: withVideo = false } = {}) {
      const start = performance.now();
      let frames = 0;
      timer = setInterval(() => {
        // A sound card delivers all frames in time. So when the timer is late, the missing ones are sent at once.
        for (; frames * AUDIO_MS <= performance.now() - start; frames++) {
          call.sendMedia(frame(AUDIO, sent.audio++, AUDIO_BYTES));
          if (!withVideo || frames % VIDEO_EVERY !== 0) continue;
          const isKeyframe = sent.video % KEYFRAME_EVERY === 0;
          call.sendMedia(frame(VIDEO, sent.video++, isKeyframe ? 60_000 : 3000));
        }
      }, AUDIO_MS);
    },
    stop: () => clearInterval(timer),
    longestGapMs(since) {
      const times = [since, ...audio.map(({ at }) => at).filter((at) => at > since)];
      return Math.max(...times.slice(1).map((at, index) => at - (times[index] ?? at)));
    },
  };
}
