/** Routes for what a user's devices share: settings, and signals to devices that are connected now. */
import { fieldsOf, textOr } from '@tarvesk/wire';
import { assertUnchanged } from '../../accounts/unchanged.ts';
import { assertWeight } from '../../accounts/weight.ts';
import { deed, get, post, type Routes, refuse } from '../route.ts';

export const selfRoutes: Routes = ({ store, messages }) => [
  get('self/settings', 'user', ({ userId, query }) => {
    const settings = store.getSelfSettings(userId);
    const known = query.get('knownBackup');
    // The backup of the user's keys may have megabytes. A device that has it already gets only its beginning.
    const isKnown = known && textOr(fieldsOf(settings).ekBackup, '').startsWith(known);
    return { settings: isKnown ? { ...fieldsOf(settings), ekBackup: known } : settings };
  }),
  post('self/settings', 'user', async ({ userId, body }) => {
    const { settings, replaces } = await body();
    assertWeight(settings, 'ownCopy');
    assertUnchanged(store.getSelfSettings(userId), replaces);
    return store.setSelfSettings(userId, settings)
      ? { ok: true }
      : refuse(500, 'Не удалось сохранить настройки');
  }),
  deed('self/signal', 'user', async ({ userId, body }) => ({
    sent: messages.signalOwnDevices(userId, await body()),
  })),
];
