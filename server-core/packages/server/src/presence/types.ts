/** What homeserver and clients say about who is online. */
import type { Services } from '../services.ts';

export interface PresenceView {
  online: boolean;
  lastSeen: number;
  hidden?: boolean;
  /** The viewer isn't told whether the user is online, for example since the user has blocked him. */
  unknown?: true;
}

/** A room's participants, for counting those who are online. */
export interface RoomParticipants {
  id: string;
  owner?: string | null;
  admins?: readonly string[];
  moderators?: readonly string[];
  members?: readonly string[];
  subscribers?: readonly string[];
}

export interface PresenceNeeds extends Pick<Services, 'store' | 'live' | 'rules' | 'now'> {
  readonly federation: Pick<Services['federation'], 'federationAsk' | 'askHome'>;
}
