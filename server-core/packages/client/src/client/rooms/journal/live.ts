/** A post that arrives while the device is connected. Its key may come a little later than the post itself. */
import { fieldsOf } from '@tarvesk/wire';
import { after } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import type { ClientEvent } from '../../types/events.ts';
import { isKeyMissing } from './open.ts';

const RETRY_MS = 1500;
const MAX_RETRIES = 3;

export interface LivePostMembers {
  /** `onEvent` gets at most one event. */
  _handleChannelPost(
    roomId: string,
    post: unknown,
    onEvent: (event: ClientEvent) => unknown,
    tries?: number,
  ): Promise<void>;
}

type Needs = Pick<Client, '_handleChannelPost' | '_openChannelPost' | 'requestChannelKeys' | 'rooms'>;

export const livePosts = (c: Needs): LivePostMembers => ({
  async _handleChannelPost(roomId, post, onEvent, tries = 0) {
    await c.rooms.loadKeysFor(roomId, [fieldsOf(post)], { force: tries > 0 });
    const event = await c._openChannelPost(roomId, post);
    if (event._ignore) return;
    const mayOpenLater = isKeyMissing(event) || event._ek;
    if (!mayOpenLater || tries === MAX_RETRIES) {
      onEvent(event);
      return;
    }
    if (tries === 0 && isKeyMissing(event)) void c.requestChannelKeys(roomId);
    after(RETRY_MS, () => c._handleChannelPost(roomId, post, onEvent, tries + 1));
  },
});
