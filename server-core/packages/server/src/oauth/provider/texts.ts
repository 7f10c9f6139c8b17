/** What the provider's pages say, in the language that the browser asks for. */
import type { IncomingMessage } from 'node:http';

const ru = {
  title: 'Вход через Тарвеск',
  site: 'Сайт',
  test: 'тестовый',
  owner: 'владелец',
  placeholder: 'ваш адрес: имя:сервер',
  address: 'Ваш адрес в Тарвеске',
  next: 'Продолжить',
  scan: 'или отсканируйте код в приложении Тарвеск (＋ → «Сканировать QR-код»)',
  noPassword:
    'Пароль Тарвеска здесь не нужен: вход подтверждается в приложении на вашем телефоне или компьютере. Сайт узнает только ваш адрес (и имя с аватаром, если разрешите).',
  pick: 'Откройте Тарвеск — на ваших устройствах запрос входа. Выберите там число:',
  noRequest: 'Если запроса нет — проверьте, что приложение открыто и обновлено.',
  again: 'Начните вход на сайте заново.',
  leftTitle: 'Вы вышли с сайта',
  left: 'Можно закрыть эту страницу.',
  impossible: 'Вход невозможен',
  unknownSite: 'Сайт не зарегистрирован в Тарвеске (неверный client_id).',
  wrongReturn: 'Адрес возврата не совпадает с зарегистрированным для этого сайта.',
  blocked: 'Сайт заблокирован администратором Тарвеска.',
  tooMany: 'Слишком много попыток — подождите минуту',
  /** By the codes of refusals; others are shown as they come. */
  errors: {
    'wrong-address': 'Введите адрес в Тарвеске: имя:сервер',
    'no-such-user': 'Такого пользователя нет — проверьте адрес',
    'user-deleted': 'Пользователь удалил аккаунт',
    'user-memorial': 'Это аккаунт в память о пользователе',
    'login-off': 'Пользователь запретил вход на сайты через Тарвеск',
    'too-many': 'Слишком много попыток — подождите минуту',
    'no-answer': 'Сервер пользователя недоступен',
    'wrong-number': 'Выбрано не то число — вход отменён',
    denied: 'Вход отклонён в приложении',
    expired: 'Время на подтверждение вышло',
    offline: 'Нет связи с сервером входа — попробуйте ещё раз',
  },
};

type Texts = typeof ru;

const en: Texts = {
  title: 'Sign in with Tarvesk',
  site: 'Site',
  test: 'test',
  owner: 'owner',
  placeholder: 'your address: name:server',
  address: 'Your Tarvesk address',
  next: 'Continue',
  scan: 'or scan the code in the Tarvesk app (＋ → “Scan QR code”)',
  noPassword:
    'Your Tarvesk password isn’t needed here: you confirm in the app on your phone or computer. The site learns only your address (and your name and picture, if you allow it).',
  pick: 'Open Tarvesk: your devices show a sign-in request. Pick this number there:',
  noRequest: 'No request? See that the app is open and up to date.',
  again: 'Begin again on the site.',
  leftTitle: 'You have left the site',
  left: 'You can close this page.',
  impossible: 'Sign-in isn’t possible',
  unknownSite: 'This site isn’t registered with Tarvesk (wrong client_id).',
  wrongReturn: 'The return address isn’t one that this site has registered.',
  blocked: 'A Tarvesk administrator has blocked this site.',
  tooMany: 'Too many tries: wait a minute',
  errors: {
    'wrong-address': 'Enter your Tarvesk address: name:server',
    'no-such-user': 'There is no such user: check the address',
    'user-deleted': 'This user has deleted the account',
    'user-memorial': 'This account is kept in memory of its user',
    'login-off': 'This user doesn’t allow sign-in to websites with Tarvesk',
    'too-many': 'Too many tries: wait a minute',
    'no-answer': 'The user’s server can’t be reached',
    'wrong-number': 'A wrong number was picked, so the sign-in has ended',
    denied: 'The sign-in was refused in the app',
    expired: 'The time to confirm is over',
    offline: 'The sign-in server can’t be reached: try again',
  },
};

/** Browsers name the languages in the order in which their user wants them. */
export function textsFor({ headers }: Pick<IncomingMessage, 'headers'>): Texts & { readonly lang: string } {
  const [lang] = /\b(?:en|ru)\b/.exec(headers['accept-language']?.toLowerCase() ?? '') ?? ['en'];
  return { lang, ...(lang === 'ru' ? ru : en) };
}
