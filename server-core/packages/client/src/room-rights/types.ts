/** The fields of a room that decide about rights in it, from its view or the homeserver's record. Any may be missing. */

export const PERM_KEYS = [
  'sendMessages',
  'sendMedia',
  'addMembers',
  'pinMessages',
  'changeInfo',
  'changeOwnTag',
] as const;
/** A right that members may have or not. Owner and admins have all of them. */
export type PermKey = (typeof PERM_KEYS)[number];
export type Perms = Record<PermKey, boolean>;

export const SEC_ROLES = ['member', 'moderator', 'admin', 'owner'] as const;
export type SectionRole = (typeof SEC_ROLES)[number];

/** Who may read a section: members of at least this role, and the users in `allow`. */
export interface SectionRule {
  minRole: SectionRole;
  allow: string[];
}

export interface RightsSection {
  id: string;
  parentId?: string | null;
  rule?: Partial<SectionRule> | null;
  /** The section's owners in a room's view. In the homeserver's record they stand in `owners`. */
  own?: readonly string[];
  owners?: readonly string[];
  write?: string;
  comments?: boolean;
  order?: number;
}

export interface RightsRoom<S extends RightsSection = RightsSection> {
  type?: string;
  owner?: string | null;
  creator?: string | null;
  admins?: readonly string[];
  moderators?: readonly string[];
  editors?: readonly string[];
  members?: readonly string[];
  subscribers?: readonly string[];
  memberCount?: number;
  banned?: readonly string[];
  readOnly?: boolean;
  gk?: boolean;
  perms?: Partial<Perms>;
  permExceptions?: Record<string, Partial<Perms>>;
  tags?: Record<string, string>;
  keep?: readonly { msgId: string }[];
  sectionsOn?: boolean;
  sections?: readonly S[];
}

export type MaybeRoom<S extends RightsSection = RightsSection> = RightsRoom<S> | null | undefined;
export type MaybeUser = string | null | undefined;
