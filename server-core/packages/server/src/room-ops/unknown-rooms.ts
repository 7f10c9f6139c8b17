/** Stands in for the operations of rooms while this server holds none. */
import { roomDomainOf } from '../federation/binding.ts';
import type { Rules } from '../rules.ts';
import type { RoomDispatcher } from './types.ts';

export const unknownRooms = ({
  domain,
  isOurDomain,
}: Pick<Rules, 'domain' | 'isOurDomain'>): RoomDispatcher => ({
  mayPost: (roomId) => (isOurDomain(roomDomainOf(roomId, domain)) ? false : null),
  mayModerate: () => false,
  unpinDeleted() {},
  mediaRefusal: () => null,
  mediaDriveDays: () => null,
});
