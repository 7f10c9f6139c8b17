/** Finds the users whom the settings name as administrators. */
import { fieldsOf, localOf, textsOf } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { Store } from '../store/index.ts';

type Named = Pick<Config, 'admins' | 'domain'>;

/**
 * A name without a domain stays with the user who had it first. After a change of the server's domain, a stranger could
 * otherwise sign up under it and be administrator. Users who are no longer named lose their rights.
 */
export function namedAdmins({ admins, domain }: Named, store: Store, log: (line: string) => void): string[] {
  const known = fieldsOf(JSON.parse(store._meta('admin:names') ?? 'null'));
  const isTaken = (id: unknown): id is string =>
    typeof id === 'string' && (store.hasAccount(id) || store.getTombstone(id) !== null);
  const present = store.listAdmins();
  const meant = new Map<string, string>();
  // Names are compared in lower case, as users have them. Operators also write them with capitals.
  for (const name of admins.filter(Boolean).map((written) => written.toLowerCase())) {
    const today = name.includes(':') ? name : `${name}:${domain}`;
    // Earlier releases noted who is an administrator, but not by which name in the settings.
    const others = present.filter((id) => localOf(id) === name);
    const id = [known[name], today, ...others].find(isTaken) ?? today;
    if (id !== today) log(`ℹ администратор «${name}» — это ${id}; если нужен ${today}, впишите его целиком`);
    meant.set(name, id);
  }
  const named = [...meant.values()];
  // Only users whom the settings named at the last start can lose their rights. Others were appointed by an
  // administrator. Earlier releases didn't note whom the settings named, so there all known names count.
  const before = textsOf(JSON.parse(store._meta('admin:named') ?? 'null') ?? Object.values(known));
  for (const id of new Set([...named, ...before])) {
    const [account, isNamed] = [store.getAccount(id), named.includes(id)];
    if (!account || store.getTombstone(id)) continue;
    if (Boolean(account.isAdmin) === isNamed) continue;
    // At sign-in, this mark tells the user's app whether to show the administration.
    store.setAdmin(id, isNamed);
    if (!isNamed) log(`ℹ ${id} больше не администратор: в настройках этого имени нет`);
  }
  store._meta('admin:names', JSON.stringify({ ...known, ...Object.fromEntries(meant) }));
  store._meta('admin:named', JSON.stringify(named));
  return named;
}
