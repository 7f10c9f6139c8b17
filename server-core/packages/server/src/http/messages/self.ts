/** What a user's devices share among themselves: settings, and signals to those that are connected now. */
import { asText } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import { get, post, type Route, refuse } from '../route.ts';

const MAX_SIGNAL = 4096;
const MAX_DEVICE = 80;

export const selfSettingsRoutes = ({ store }: Pick<Services, 'store'>): Route[] => [
  get('self/settings', 'user', ({ userId }) => ({ settings: store.getSelfSettings(userId) })),
  post('self/settings', 'user', async ({ userId, body }) => {
    const { settings } = await body();
    return store.setSelfSettings(userId, settings)
      ? { ok: true }
      : refuse(500, 'Не удалось сохранить настройки');
  }),
];

export const selfSignalRoutes = ({
  now,
  live: { notifyOthers },
}: Pick<Services, 'live' | 'now'>): Route[] => [
  post('self/signal', 'user', async ({ userId, body }) => {
    const { data, device } = await body();
    if (typeof data !== 'string' || !data) return refuse(400, 'нужен data');
    const sender = asText(device).slice(0, MAX_DEVICE) || null;
    const signal = {
      type: 'self-signal',
      device: sender,
      data: data.slice(0, MAX_SIGNAL),
      at: now(),
    } as const;
    return { ok: true, sent: notifyOthers(userId, signal, sender) };
  }),
];
