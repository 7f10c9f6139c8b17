/** Changing the password. */
import { createPasswordChange, type PasswordChangeNeeds } from '../../accounts/password-change.ts';
import { post, Reply, type Route } from '../route.ts';

export function passwordRoutes(services: PasswordChangeNeeds): Route[] {
  const passwords = createPasswordChange(services);
  return [
    post('change-password', 'user', async ({ userId, token, body }) => {
      const availableAt = await passwords.change(userId, token, await body());
      if (availableAt === null) return { ok: true };
      const error = 'Смена пароля доступна с устройства, подключённого к аккаунту больше суток назад';
      return new Reply(403, { error, code: 'device-too-new', availableAt });
    }),
  ];
}
