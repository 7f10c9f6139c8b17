/** The operations on a room, each under its name on the wire. */
import type { RoomOperation, RoomOpNeeds, RoomOps } from '../context.ts';
import { commentOps } from './comments.ts';
import { joinOps } from './join.ts';
import { journalDelete } from './journal-delete.ts';
import { journalPost } from './journal-post.ts';
import { journalRead } from './journal-read.ts';
import { keyRequestOps } from './key-requests.ts';
import { lockOps } from './lock.ts';
import { manageOps } from './manage.ts';
import { markOps } from './marks.ts';
import { movePostOps } from './move-post.ts';
import { pairwiseSend } from './pairwise-send.ts';
import { postEditOps } from './post-edit.ts';
import { profileOps } from './profile.ts';
import { reactionOps } from './reactions.ts';
import { retentionOps } from './retention.ts';
import { roomKeys } from './room-keys.ts';
import { sectionOps } from './sections.ts';

const GROUPS: readonly RoomOps[] = [
  joinOps,
  manageOps,
  profileOps,
  markOps,
  pairwiseSend,
  journalPost,
  journalRead,
  journalDelete,
  roomKeys,
  keyRequestOps,
  postEditOps,
  commentOps,
  reactionOps,
  retentionOps,
  sectionOps,
  movePostOps,
  lockOps,
];

export const operationsOf = (needs: RoomOpNeeds): ReadonlyMap<string, RoomOperation> =>
  new Map(GROUPS.flatMap((group) => Object.entries(group(needs))));
