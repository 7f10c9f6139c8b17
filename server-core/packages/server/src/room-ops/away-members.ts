/** Asks a room's home who writes there. Else strangers could send messages for the group to its members' homeservers. */
import { fieldsOf, listOf, textsOf } from '@tarvesk/wire';
import { roomDomainOf } from '../federation/index.ts';
import type { createForwarding } from './forward.ts';

const PATIENCE_MS = 3000;

export const createAwayMembers = (forward: ReturnType<typeof createForwarding>, ownDomain: string) => ({
  /**
   * The room's home is asked in the name of `asker`, a user of this server. While it is silent, everybody may write: else
   * members' corrections would be lost.
   */
  async mayPostAway(roomId: string, userId: string, asker: string): Promise<boolean> {
    const request = { op: 'get', me: asker, roomId };
    const { status, data } = await forward(roomDomainOf(roomId, ownDomain), request, PATIENCE_MS);
    const { id, type, gk, owner, admins, members } = fieldsOf(data);
    if (id !== roomId) return status !== 404;
    // Channels and groups on a shared key have a journal: no member sends copies there.
    return (
      type === 'group' && !gk && textsOf([owner, ...listOf(admins), ...listOf(members)]).includes(userId)
    );
  },
});
