/** How often a participant may write where the room's owner has slowed the room down. */
import type { RoomOpContext, RoomOpResult } from './context.ts';

/** Each has a window of its own. */
type SlowKind = 'send' | 'post' | 'comment';

export interface SlowMode {
  /**
   * The refusal when the caller must still wait; otherwise null, and the caller's next window starts. So ask after all
   * other checks, right before the message is stored.
   */
  refusal(context: RoomOpContext, kind: SlowKind): RoomOpResult | null;
}
