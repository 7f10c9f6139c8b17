/** Who is online, and waking who is not. */
export interface PresenceView {
  online: boolean;
  lastSeen: number;
  hidden?: boolean;
}

/** Who takes part in a room, as far as counting them needs it. */
export interface RoomParticipants {
  id: string;
  owner?: string | null;
  admins?: readonly string[];
  moderators?: readonly string[];
  members?: readonly string[];
  subscribers?: readonly string[];
}

export interface Presence {
  /** Whether the user's clients report their activity; older ones are judged by their open sockets. */
  isPresenceClient(userId: string): boolean;
  presenceOf(userId: string): PresenceView;
  presenceView(userId: string): PresenceView;
  /** The device's last "active" signal; 0 marks it away. */
  markActive(userId: string, deviceKey: string, active: boolean): void;
  markPresenceClient(userId: string): void;
  /** Somebody signed in to the account, connected to it or did something in it. */
  noteAlive(userId: string): void;
  /** When that was, or when presence last saw the user; 0 for never. */
  lastAliveOf(userId: string): number;
  /** Fills the cache for users of other servers; never throws. */
  refreshRemotePresence(userIds: readonly string[]): Promise<void>;
  /** Whether a message that waits for the user may go out: always, for one who hides when he is here. */
  peerOnline(userId: string): Promise<boolean>;
  roomUsers(room: RoomParticipants): string[];
  /** From what is known now, without asking anybody. */
  roomOnlineCount(room: RoomParticipants | null): number;
  roomOnlineCountFresh(room: RoomParticipants | null): Promise<number>;
}

export interface PushWake {
  /** Throws an `AppError` for an endpoint that can't be used; an empty one only removes the device's. */
  registerPush(userId: string, deviceId: string, endpoint: string | null): void;
  /** After a device was revoked, or for the whole account when no device is named. */
  forgetPush(userId: string, deviceId?: string): void;
  /** After the logins of all devices but one have ended. */
  forgetOtherPush(userId: string, keepDevice: string | null): void;
  /** Wakes the devices without an open socket, or only the named one of them. */
  wakePush(userId: string, onlyDevice?: string): void;
}
