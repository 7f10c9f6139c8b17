/** Every key of the table `meta`. The compiler refuses others. */

const SERVER_KEYS = [
  /** The last number given out: history, room posts and the archive count together. */
  'seq',
  /** The history number up to which unneeded copies of room and account keys were deleted. */
  'keys-pruned',
  /** The time, noted each minute. It also shows that the database can be written. */
  'checked-at',
  /** The times for which the homeserver was off for more than a day. */
  'pauses',
  /** When the database was last restored from a backup. */
  'restored-at',
  /** The release that opened the database last, and the newest one that ever did. */
  'opened-by',
  'opened-by:newest',
  /** Requests to other homeservers that wait, as older releases keep them: in one list. */
  'outbox',
  'migrated_from_json',
  'admin:cfg',
  'admin:cfg:unreadable',
  /** The user ids that the administrators' names in the configuration stood for when they were first read. */
  'admin:names',
  /** The user ids that the administrators' names in the configuration stood for at the last start. */
  'admin:named',
  /** The push addresses of all users' phones, as older releases keep them. */
  'push:endpoints',
  'relaySecret',
  /** The secret from which the short names of networks are made. */
  'networks-key',
  'stats_delivered_total',
  'legacy-log',
  /** Lists of the cold tier, as older releases keep them. */
  'cold:delq',
  'cold:held',
  'cold:trying',
  'cold:packs',
  'backup:key',
  /** The homeserver's own keys, sealed with the backup key. */
  'backup:identity',
  /** The backups that lie on the distributed drive. */
  'backup:drive',
  /** The drive's nodes know of all accounts that were deleted before this time. */
  'drive:ended',
] as const;

/** Beginnings of keys that end with an id, such as that of a user. */
const PREFIXES = {
  /** Deleted with the user's account. */
  user: [
    /** The signed list of the user's devices. */
    'devman:',
    /** Set once the user's clients report when they are in use. */
    'presc:',
    /** The push addresses of the user's phones. */
    'wake:',
    /** The former recovery phrase. It stays valid until the new one is. */
    'phrase:',
  ],
  /** The tables from which an ended account still has rows to be deleted. */
  ended: ['erase:'],
  /** Since when another homeserver has said that its user's account has ended. Empty when it said otherwise later. */
  elsewhere: ['ended:'],
  room: [
    /** The last post number of the room. It stays when the room is deleted. */
    'rseq:',
    /** When a post of the room was last edited or moved. */
    'edited:',
    /** The number after the last post that was deleted for its age. Below it are only posts that auto-delete spares. */
    'outlived:',
    /** For a group of another homeserver: after which time its messages are deleted here, and which are kept. */
    'away-period:',
    /**
     * The group registry may list the room. The key stays until the registry has confirmed that the room is off the
     * list.
     */
    'listed:',
  ],
  /**
   * What is known of another homeserver. `fedkey`: its signing key. `fedkey-tls`: the signing key that it showed over
   * TLS. `fedkey-pair`: that key with the one for sealing. `fedkey-told`: both keys as the network's records name them.
   * `fed-tls`: whether it was reached over TLS.
   */
  domain: ['fedkey:', 'fedkey-tls:', 'fedkey-pair:', 'fedkey-told:', 'fed-tls:'],
  /** What the administrator's own drives report. Older releases also keep packs here, and what each drive must hold. */
  cold: ['cold:pack:', 'cold:pins:', 'cold:pinrep:'],
  /** When a one-time change of older rows was made. */
  migration: ['migration:'],
} as const;

type Prefix = (typeof PREFIXES)[keyof typeof PREFIXES][number];

export type MetaKey = (typeof SERVER_KEYS)[number] | `${Prefix}${string}`;

export const metaKeysOfUser = (userId: string): MetaKey[] =>
  PREFIXES.user.map((prefix): MetaKey => `${prefix}${userId}`);
