/** Whom the configuration's names of administrators mean. */
import { fieldsOf, localOf, textsOf } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { Store } from '../store/index.ts';

type Named = Pick<Config, 'admins' | 'domain'>;

/**
 * A name without a domain stays with whoever had it first: after a change of domain it is free for strangers. Whoever is taken
 * out of the settings is no administrator any more.
 */
export function namedAdmins({ admins, domain }: Named, store: Store, log: (line: string) => void): string[] {
  const known = fieldsOf(JSON.parse(store._meta('admin:names') ?? 'null'));
  const isTaken = (id: unknown): id is string =>
    typeof id === 'string' && (store.hasAccount(id) || store.getTombstone(id) !== null);
  const present = store.listAdmins();
  const meant = new Map<string, string>();
  // Nobody's name has capitals, however the operator writes it.
  for (const name of admins.filter(Boolean).map((written) => written.toLowerCase())) {
    const today = name.includes(':') ? name : `${name}:${domain}`;
    // Older versions have noted nobody's name, but who is an administrator.
    const others = present.filter((id) => localOf(id) === name);
    const id = [known[name], today, ...others].find(isTaken) ?? today;
    if (id !== today) log(`ℹ администратор «${name}» — это ${id}; если нужен ${today}, впишите его целиком`);
    meant.set(name, id);
  }
  const named = [...meant.values()];
  // Only since the last start: another administrator may have made him one anew. Older versions have not noted whom they named then.
  const before = textsOf(JSON.parse(store._meta('admin:named') ?? 'null') ?? Object.values(known));
  for (const id of new Set([...named, ...before])) {
    const [account, isNamed] = [store.getAccount(id), named.includes(id)];
    if (!account || store.getTombstone(id)) continue;
    if (Boolean(account.isAdmin) === isNamed) continue;
    // Sign-in tells clients by this mark whether to show the administration.
    store.setAdmin(id, isNamed);
    if (!isNamed) log(`ℹ ${id} больше не администратор: в настройках этого имени нет`);
  }
  store._meta('admin:names', JSON.stringify({ ...known, ...Object.fromEntries(meant) }));
  store._meta('admin:named', JSON.stringify(named));
  return named;
}
