/** Whoever has just signed in may have stolen the password: what would take the account or a group from its owner has to wait. */
import { AppError } from '@tarvesk/basics';
import type { Services } from '../services.ts';
import { endOfWait } from '../store/index.ts';

export type Endangers =
  | 'Смена пароля'
  | 'Замена копии ключей'
  | 'Замена ключа кошелька'
  | 'Заявка на удаление аккаунта'
  | 'Смена доверенных лиц'
  | 'Замена письма наследнику'
  | 'Выдача прав администратора'
  | 'Отмена прав администратора'
  | 'Смена доменов сервера'
  | 'Смена настроек кластера'
  | 'Передача группы или канала'
  | 'Отмена регистрации сайта';

type Needs = Pick<Services, 'store' | 'now'>;

/**
 * How long a login has to wait that is there since then. The other devices have a day to hear of it, and to end it. In an
 * account that is younger everything is new.
 */
export function waitOf({ store, now }: Needs, userId: string, since: number): number {
  const left = (at?: number) => Math.max(0, endOfWait(store, at) - now());
  return left(store.getAccount(userId)?.createdAt) ? 0 : left(since);
}

/** The login may have been ended while its request waited: by a recovery, or by the revocation of its device. */
export function aliveLogin({ store }: Pick<Needs, 'store'>, token: string) {
  const login = store.getToken(token);
  if (!login) throw new AppError('Нужен токен', { status: 401 });
  return login;
}

export const isSettled = (needs: Needs, userId: string, token: string): boolean =>
  waitOf(needs, userId, aliveLogin(needs, token).createdAt) === 0;

export function assertSettled(needs: Needs, userId: string, token: string, what: Endangers): void {
  if (isSettled(needs, userId, token)) return;
  throw new AppError(`${what} доступна с устройства, подключённого к аккаунту больше суток назад`, {
    status: 403,
    code: 'device-too-new',
    details: { availableAt: endOfWait(needs.store, aliveLogin(needs, token).createdAt) },
  });
}
