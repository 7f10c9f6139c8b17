/** Why nobody can write to a user: there is none of this name, or no longer. The codes, and the texts that people read. */
export const GONE_TEXT = {
  'no-such-user': 'Такого пользователя нет',
  'user-deleted': 'Пользователь удалил аккаунт',
  'user-memorial': 'Аккаунт в память о пользователе — писать нельзя',
} as const;

export type GoneCode = keyof typeof GONE_TEXT;

export const isGoneCode = (code: unknown): code is GoneCode =>
  typeof code === 'string' && Object.hasOwn(GONE_TEXT, code);
