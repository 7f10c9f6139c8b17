/** Shows and changes who administers this server besides the users whom its configuration names. */
import { AppError } from '@tarvesk/basics';
import { warnDevices } from '../accounts/warn-devices.ts';
import type { AdministrationNeeds } from './needs.ts';

export function createAdministrators(needs: AdministrationNeeds) {
  const { store, rules } = needs;
  function known(value: unknown, otherwise: string): string {
    if (typeof value === 'string' && store.hasAccount(value)) return value;
    throw new AppError(otherwise, { status: 404 });
  }

  return {
    list: () => ({ admins: store.listAdmins(), configured: [...rules.adminSet] }),

    grant(value: unknown) {
      const userId = known(value, 'Пользователь не найден (сначала он должен зарегистрироваться)');
      store._tx(() => {
        store.setAdmin(userId, true);
        // All administrators are warned. Somebody may sit at the computer of one of them.
        for (const admin of new Set([...store.listAdmins(), ...rules.adminSet]))
          if (store.hasAccount(admin)) warnDevices(needs, admin, { event: 'admin-granted', name: userId });
      });
      return { userId, isAdmin: true };
    },

    revoke(value: unknown) {
      const userId = known(value, 'Пользователь не найден');
      const flagged = store.listAdmins();
      const stays = (admin: string) => admin !== userId && !store.getAccount(admin)?.deletion;
      if (flagged.includes(userId) && !flagged.some(stays))
        throw new AppError('Нельзя снять последнего администратора', { status: 400 });
      store.setAdmin(userId, false);
      const isAdmin = rules.isAdminUser(userId);
      return { userId, isAdmin, ...(isAdmin && { note: 'остаётся админом по конфигу (admins)' }) };
    },
  };
}
