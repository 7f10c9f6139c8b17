/** Stands in for the operations of rooms while this server holds none. */
import { roomDomainOf } from '../federation/binding.ts';
import type { RoomDispatcher, Rules } from '../services.ts';

export const unknownRooms = ({
  domain,
  isOurDomain,
}: Pick<Rules, 'domain' | 'isOurDomain'>): RoomDispatcher => ({
  mayPost: (roomId) => (isOurDomain(roomDomainOf(roomId, domain)) ? false : null),
});
