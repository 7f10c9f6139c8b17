/** What a user's devices share among themselves: settings, and signals to those that are connected now. */
import { fedHash } from '@tarvesk/network';
import { CHANGED_MEANWHILE } from '@tarvesk/wire';
import { assertWeight } from '../../accounts/weight.ts';
import type { Services } from '../../services.ts';
import { get, post, type Route, refuse } from '../route.ts';

export const selfRoutes = ({ store, messages }: Pick<Services, 'store' | 'messages'>): Route[] => [
  get('self/settings', 'user', ({ userId }) => ({ settings: store.getSelfSettings(userId) })),
  post('self/settings', 'user', async ({ userId, body }) => {
    const { settings, replaces } = await body();
    assertWeight(settings, 'ownCopy');
    // The hash of what the device has read. Without it the write is meant to replace anything.
    if (typeof replaces === 'string' && replaces !== fedHash(store.getSelfSettings(userId)))
      return refuse(409, 'Настройки уже изменило другое устройство', CHANGED_MEANWHILE);
    return store.setSelfSettings(userId, settings)
      ? { ok: true }
      : refuse(500, 'Не удалось сохранить настройки');
  }),
  post('self/signal', 'user', async ({ userId, body }) => ({
    ok: true,
    sent: messages.signalOwnDevices(userId, await body()),
  })),
];
