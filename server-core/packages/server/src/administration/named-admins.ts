/** Whom the names of administrators in the configuration mean. */
import { fieldsOf } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { Store } from '../store/index.ts';

type Named = Pick<Config, 'admins' | 'domain'>;

/** A name without a domain stays with whoever had it first: after a change of domain it is free for strangers. */
export function namedAdmins({ admins, domain }: Named, store: Store, log: (line: string) => void): string[] {
  const known = fieldsOf(JSON.parse(store._meta('admin:names') ?? 'null'));
  const isTaken = (id: unknown): id is string =>
    typeof id === 'string' && (store.hasAccount(id) || store.getTombstone(id) !== null);
  // Nobody's name has capitals, however the operator writes it.
  const names = admins.filter(Boolean).map((name) => name.toLowerCase());
  const meant = names
    .filter((name) => !name.includes(':'))
    .map((name) => [name, isTaken(known[name]) ? known[name] : `${name}:${domain}`] as const);
  for (const [name, id] of meant) {
    const today = `${name}:${domain}`;
    if (id !== today) log(`ℹ администратор «${name}» — это ${id}; если нужен ${today}, впишите его целиком`);
  }
  store._meta('admin:names', JSON.stringify({ ...known, ...Object.fromEntries(meant) }));
  return [...names.filter((name) => name.includes(':')), ...meant.map(([, id]) => id)];
}
