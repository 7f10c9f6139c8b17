/** Removes the keys of private channels, which earlier releases kept on the server, at every start. */
import type { Store } from '../store/index.ts';

export function dropPrivateChannelSecrets(
  store: Pick<Store, 'roomsWithSecrets' | 'getRoom' | 'clearChannelSecrets'>,
  print: (line: string) => void,
): void {
  try {
    const removed = store
      .roomsWithSecrets()
      .filter((id) => (store.getRoom(id)?.privacy ?? 'private') !== 'public')
      .reduce((sum, id) => sum + store.clearChannelSecrets(id), 0);
    if (removed > 0) print(`[homeserver] ключи частных каналов удалены с сервера: ${removed}`);
  } catch {
    // Keys that can't be removed now are removed at the next start.
  }
}
