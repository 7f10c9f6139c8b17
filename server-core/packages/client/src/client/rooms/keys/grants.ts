/** Room keys on their way to many participants. The homeserver keeps them wrapped, and opens none. */
import { inChunks, inParallel } from '@tarvesk/basics';
import { CLIENT, type Fields, numberOr } from '@tarvesk/wire';

export interface KeyGrant {
  readonly userId: string;
  readonly epoch: number;
  readonly wrapped: string;
}

export const GRANT_PATH = `${CLIENT}rooms/channel/grant`;
export const ROTATE_PATH = `${CLIENT}rooms/channel/rotate`;

const WORKERS = 8;

/** The epoch that a rotation has opened. A key under a wrong number would be lost. */
export function openedEpoch({ epoch }: Fields): number {
  const opened = numberOr(epoch, 0);
  if (!Number.isSafeInteger(opened) || opened < 1) throw new Error('Сервер не назвал эпоху ключа');
  return opened;
}

/** Sends what `wrap` makes for each user, in requests of about `size` grants: the first readers wait for nobody else. */
export async function handOut(
  users: readonly string[],
  size: number,
  wrap: (userId: string) => Promise<readonly KeyGrant[]>,
  send: (grants: readonly KeyGrant[]) => Promise<void>,
): Promise<void> {
  const pending: KeyGrant[] = [];
  for (const next of inChunks(users, size)) {
    pending.push(...(await inParallel(next, WORKERS, wrap)).flat());
    while (pending.length >= size) await send(pending.splice(0, size));
  }
  if (pending.length > 0) await send(pending);
}
