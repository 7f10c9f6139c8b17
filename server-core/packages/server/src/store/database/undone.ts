/** What a restore has undone and no device can say again, by name if the former database can still be read. */
import { openSqlite } from '@tarvesk/platform';
import type { StoreCore } from './core.ts';

interface Undone {
  readonly deleted: readonly string[];
  readonly withOldPassword: readonly string[];
}

function findUndone(core: StoreCore, formerFile: string): Undone {
  const former = openSqlite(formerFile, { readOnly: true });
  try {
    const ended = former.prepare('SELECT userId FROM tombstones').all();
    const accounts = former.prepare("SELECT userId, data ->> '$.hash' AS hash FROM accounts").all();
    const named = (rows: typeof ended) => rows.map(({ userId }) => String(userId));
    return {
      deleted: named(ended).filter(
        (userId) =>
          core._has`SELECT 1 FROM accounts WHERE userId = ${userId}
            AND userId NOT IN (SELECT userId FROM tombstones)`,
      ),
      withOldPassword: named(
        accounts.filter(
          ({ userId, hash = null }) =>
            core._has`SELECT 1 FROM accounts WHERE userId = ${String(userId)} AND data ->> '$.hash' <> ${hash}`,
        ),
      ),
    };
  } finally {
    former.close();
  }
}

/** For the operator. */
export function toDoAgain(core: StoreCore, copiedAt: number, formerFile: string): string {
  const lines = [`Отменено всё, что было после копии (${new Date(copiedAt).toISOString()}).`];
  try {
    const { deleted, withOldPassword } = findUndone(core, formerFile);
    if (deleted.length > 0) lines.push(`Снова есть удалённые аккаунты, удалите их: ${deleted.join(', ')}`);
    if (withOldPassword.length > 0)
      lines.push(`Снова действует прежний пароль, пусть сменят его: ${withOldPassword.join(', ')}`);
  } catch {
    // Lost or damaged, which is why there was a restore.
    lines.push(
      'Снова есть аккаунты, удалённые с тех пор: удалите их ещё раз.',
      'Снова действуют прежние пароли: кто сменил свой, пусть сменит ещё раз.',
    );
  }
  return lines.join('\n');
}
