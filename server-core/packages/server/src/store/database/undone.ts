/** What a restore has undone and no device can say again, by name if the former database can still be read. */
import { basename, dirname, join } from 'node:path';
import { AppError } from '@tarvesk/basics';
import { COPY_MARK, openSqlite } from '@tarvesk/platform';
import type { Store } from '../index.ts';
import type { StoreCore } from './core.ts';
import type { MetaKey } from './meta-keys.ts';

function findUndone(core: StoreCore, formerFile: string, copiedAt: number) {
  const former = openSqlite(formerFile, { readOnly: true });
  const named = (rows: readonly Record<string, unknown>[]) => rows.map(({ userId }) => String(userId));
  const withOld = (secret: '$.hash' | '$.seedCred.hash' | '$.legacy.setAt') =>
    named(
      former
        .prepare('SELECT userId, data ->> ? AS hash FROM accounts')
        .all(secret)
        .filter(
          ({ userId, hash = null }) =>
            core._has`SELECT 1 FROM accounts WHERE userId = ${String(userId)} AND data ->> ${secret} IS NOT ${hash}`,
        ),
    );
  try {
    const saved = (key: MetaKey) => former.prepare('SELECT v FROM meta WHERE k = ?').get(key)?.v;
    if (Number(saved('checked-at')) < copiedAt) throw new AppError('left there by an earlier restore');
    // Each database makes its own at its first start.
    if ((saved('relaySecret') ?? null) !== core._meta('relaySecret')) throw new AppError('of another server');
    const isHere = (userId: string) =>
      core._has`SELECT 1 FROM accounts WHERE userId = ${userId} AND userId NOT IN (SELECT userId FROM tombstones)`;
    const alive = former.prepare(
      'SELECT userId FROM accounts WHERE userId NOT IN (SELECT userId FROM tombstones)',
    );
    return {
      newer: named(alive.all()).filter(
        (userId) => !core._has`SELECT 1 FROM accounts WHERE userId = ${userId}`,
      ),
      // What has passed on to an heir he takes over once more: without the account his letter would be gone.
      deleted: named(
        former.prepare("SELECT userId FROM tombstones WHERE reason IS NOT 'legacy'").all(),
      ).filter(isHere),
      deposed: named(core._all`SELECT userId FROM accounts WHERE isAdmin = 1`).filter((userId) =>
        former.prepare('SELECT 1 FROM accounts WHERE userId = ? AND isAdmin = 0').get(userId),
      ),
      withOldPassword: withOld('$.hash'),
      withOldPhrase: withOld('$.seedCred.hash'),
      withOldTrustees: withOld('$.legacy.setAt'),
    };
  } finally {
    former.close();
  }
}

/** Whoever goes back to it meets devices that have seen newer numbers: its first start then prepares it like any copy. */
function markAsCopy(file: string): void {
  const former = openSqlite(file);
  former.exec(`PRAGMA application_id = ${COPY_MARK}`);
  former.close();
}

/** Where the guide has it put aside. */
const formerOf = (file: string): string => join(`${dirname(file)}.old`, basename(file));

/** For the operator. Of phrases and trustees their owners hear from their devices as well. */
export function toDoAgain(store: Store, copiedAt: number, formerFile = formerOf(store.dbPath)): string {
  const undone = `Отменено всё, что было после копии (${new Date(copiedAt).toISOString()}).`;
  try {
    const found = findUndone(store, formerFile, copiedAt);
    markAsCopy(formerFile);
    for (const [event, users] of [
      ['phrase-refused', found.withOldPhrase],
      ['trustees-changed', found.withOldTrustees],
    ] as const)
      for (const userId of users) store.pushWarning(userId, { event, at: store.now() });
    const toDo = Object.entries({
      'Этих аккаунтов снова нет, пусть сразу заведут их заново': found.newer,
      'Снова есть удалённые аккаунты, удалите их': found.deleted,
      'Снова администраторы, отзовите их права': found.deposed,
      'Снова действует прежний пароль: пусть войдут с ним и через сутки сменят его': found.withOldPassword,
      'Новая фраза восстановления не действует, пусть сделают другую': found.withOldPhrase,
      'Снова прежние доверенные лица, пусть проверят их': found.withOldTrustees,
    }).filter(([, users]) => users.length > 0);
    return [undone, ...toDo.map(([what, users]) => `${what}: ${users.join(', ')}`)].join('\n');
  } catch {
    // Lost or damaged, which is why there was a restore.
    return `${undone}
Снова нет аккаунтов, заведённых с тех пор: пусть их сразу заведут заново.
Снова есть аккаунты, удалённые с тех пор: удалите их ещё раз.
Снова администраторы те, у кого права с тех пор отозваны: отзовите их ещё раз.
Снова действуют прежние пароли, фразы восстановления и доверенные лица: кто сменил свои, пусть войдёт с прежним паролем и через сутки сменит ещё раз.`;
  }
}
