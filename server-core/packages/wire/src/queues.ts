/** Events that a homeserver keeps beside the messages. Each waits in a queue until every device has confirmed it. */
import type { FrameType } from './frames.ts';

interface QueueForm {
  /** The frames in which the events of this queue are pushed. */
  readonly frames: readonly FrameType[];
  /** The list in which an inbox reply has the events. Null when they only travel over the live link. */
  readonly list: string | null;
}

/** The queues, in the order in which devices receive them. */
export const QUEUES = {
  receipt: { frames: ['receipt'], list: 'receipts' },
  deletion: { frames: ['delete'], list: 'deletions' },
  convpurge: { frames: ['conv-purge'], list: 'convPurges' },
  edit: { frames: ['edit'], list: 'edits' },
  invite: { frames: ['invited'], list: 'invites' },
  keyReq: { frames: ['channel-keyreq'], list: null },
  dlv: { frames: ['dlv'], list: 'dlv' },
  legacy: { frames: ['legacy'], list: 'legacy' },
  login: { frames: ['oauth-login', 'oauth-site'], list: 'login' },
  account: { frames: ['account'], list: 'account' },
} as const satisfies Record<string, QueueForm>;

export type QueueKind = keyof typeof QUEUES;
export const QUEUE_KINDS = Object.keys(QUEUES) as QueueKind[];
/** The queues that an inbox reply carries. */
export type InboxQueueKind = {
  [K in QueueKind]: (typeof QUEUES)[K]['list'] extends string ? K : never;
}[QueueKind];
export type InboxList = Exclude<(typeof QUEUES)[QueueKind]['list'], null>;
