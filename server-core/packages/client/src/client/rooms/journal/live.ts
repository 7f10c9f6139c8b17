/** A post that arrives while the device is connected. Its key may come a little later than the post itself. */
import { fieldsOf } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import type { ClientEvent } from '../../types/events.ts';
import { isKeyMissing } from './open.ts';

const RETRY_MS = 1500;
const MAX_RETRIES = 3;

export interface LivePosts {
  /** `onEvent` gets at most one event. */
  takePost(
    roomId: string,
    post: unknown,
    onEvent: (event: ClientEvent) => unknown,
    tries?: number,
  ): Promise<void>;
}

export const livePosts = (c: Client): LivePosts => ({
  async takePost(roomId, post, onEvent, tries = 0) {
    await c.rooms.loadKeysFor(roomId, [fieldsOf(post)], { force: tries > 0 });
    const event = await c.rooms.openPost(roomId, post);
    if (event._ignore) return;
    const mayOpenLater = isKeyMissing(event) || event._ek;
    if (!mayOpenLater || tries === MAX_RETRIES) {
      onEvent(event);
      return;
    }
    if (tries === 0 && isKeyMissing(event)) void c.requestChannelKeys(roomId);
    // The next connection reads it in the journal.
    c.link.connection.after(RETRY_MS, () => c.rooms.takePost(roomId, post, onEvent, tries + 1));
  },
});
