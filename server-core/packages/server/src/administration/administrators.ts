/** Shows and changes who administers this server besides the users whom its configuration names. */
import { AppError } from '@tarvesk/basics';
import type { AdministrationNeeds } from './needs.ts';

export function createAdministrators({ store, rules }: AdministrationNeeds) {
  function known(value: unknown, otherwise: string): string {
    if (typeof value === 'string' && store.hasAccount(value)) return value;
    throw new AppError(otherwise, { status: 404 });
  }

  return {
    list: () => ({ admins: store.listAdmins(), configured: [...rules.adminSet] }),

    grant(value: unknown) {
      const userId = known(value, 'Пользователь не найден (сначала он должен зарегистрироваться)');
      store.setAdmin(userId, true);
      return { userId, isAdmin: true };
    },

    revoke(value: unknown) {
      const userId = known(value, 'Пользователь не найден');
      const flagged = store.listAdmins();
      if (flagged.length === 1 && flagged[0] === userId)
        throw new AppError('Нельзя снять последнего администратора', { status: 400 });
      store.setAdmin(userId, false);
      const isAdmin = rules.isAdminUser(userId);
      return { userId, isAdmin, ...(isAdmin && { note: 'остаётся админом по конфигу (admins)' }) };
    },
  };
}
