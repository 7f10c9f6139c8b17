/** Why nobody can write to a user: the name is unknown, or the account has ended. People read the text of each code. */
export const GONE_TEXT = {
  'no-such-user': 'Такого пользователя нет',
  'user-deleted': 'Пользователь удалил аккаунт',
  'user-memorial': 'Аккаунт в память о пользователе — писать нельзя',
} as const;

export type GoneCode = keyof typeof GONE_TEXT;

export const isGoneCode = (code: unknown): code is GoneCode =>
  typeof code === 'string' && Object.hasOwn(GONE_TEXT, code);
