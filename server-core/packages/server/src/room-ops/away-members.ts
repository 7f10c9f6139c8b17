/** Asks a room's home who writes there. Otherwise strangers could send its members messages for the group. */
import { fieldsOf, listOf, textsOf } from '@tarvesk/wire';
import { roomDomainOf } from '../federation/index.ts';
import type { createForwarding } from './forward.ts';

const PATIENCE_MS = 3000;

export const createAwayMembers = (forward: ReturnType<typeof createForwarding>, ownDomain: string) => ({
  /**
   * Whether the user may send messages to members of the room. `asker` is the user of this server in whose name its
   * home is asked. If the home is silent, everybody may, since members' messages would else be lost.
   */
  async mayPostAway(roomId: string, userId: string, asker: string): Promise<boolean> {
    const request = { op: 'get', me: asker, roomId };
    const { status, data } = await forward(roomDomainOf(roomId, ownDomain), request, PATIENCE_MS);
    const { id, type, gk, owner, admins, members } = fieldsOf(data);
    if (id !== roomId) return status !== 404;
    // Channels, and groups on a shared key, have a journal. Members send each other no messages there.
    return (
      type === 'group' && !gk && textsOf([owner, ...listOf(admins), ...listOf(members)]).includes(userId)
    );
  },
});
