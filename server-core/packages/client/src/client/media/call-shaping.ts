/** Uploads give way to the audio and video of a running call. */
import { sleep } from '../../util/timers.ts';
import { CallPace } from './call-pace.ts';
import type { Media, MediaMembers } from './types.ts';

export function callShaping() {
  let pace: CallPace | null = null;
  return {
    setCallShaping(shape) {
      pace = shape && shape.active !== false ? new CallPace(shape) : null;
    },

    media: {
      isCallRunning: () => pace !== null,
      async pauseForCall(bytes, tookMs) {
        const ms = pace?.pauseMs(bytes, tookMs) ?? 0;
        if (ms > 0) await sleep(ms);
      },
    },
  } satisfies Partial<MediaMembers> & { media: Partial<Media> };
}
