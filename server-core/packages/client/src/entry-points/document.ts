/** The signed document that names the network's services anew, and whether it counts. */
import { verifyDoc } from '@tarvesk/crypto/signed-document';
import { type Fields, fieldsOf, isFields, listOf } from '@tarvesk/wire';

export interface BootstrapDoc {
  readonly kind: 'bootstrap';
  readonly v: 1;
  /** Issued at, Unix seconds. */
  readonly at: number;
  /** Valid until, Unix seconds. */
  readonly exp: number;
  readonly update?: Partial<UpdateBases>;
  readonly bank?: Partial<BankBases>;
  readonly mirrors?: readonly string[];
  readonly note?: string;
  readonly sig: string;
}

/** Where releases come from. */
export interface UpdateBases {
  main: string;
  ru: string;
  world: string;
}

/** The wallet service, and a way to it through a proxy. */
export interface BankBases {
  direct: string;
  ru: string;
}

export type BootstrapCheck =
  | { readonly ok: true }
  | { readonly ok: false; readonly why: 'shape' | 'sig' | 'expired' | 'future' | 'older' };

/** How far a document may be ahead of the clock. */
const AHEAD_SECONDS = 86_400;

/** Names what `verifyBootstrap` has found to be there. */
export const isBootstrap = (doc: unknown): doc is BootstrapDoc =>
  isFields(doc) && doc.kind === 'bootstrap' && typeof doc.at === 'number' && typeof doc.exp === 'number';

/** `now` and `prevAt`, the time of issue of the last document that was accepted, in Unix seconds. */
export function verifyBootstrap(
  doc: unknown,
  pubs: string | readonly string[],
  { now = Date.now() / 1000, prevAt = 0 }: { readonly now?: number; readonly prevAt?: number } = {},
): BootstrapCheck {
  if (!isBootstrap(doc)) return { ok: false, why: 'shape' };
  if (!verifyDoc(doc, pubs)) return { ok: false, why: 'sig' };
  if (doc.exp < now) return { ok: false, why: 'expired' };
  if (doc.at > now + AHEAD_SECONDS) return { ok: false, why: 'future' };
  return prevAt && doc.at < prevAt ? { ok: false, why: 'older' } : { ok: true };
}

/** A document never leads to an unprotected connection. */
const isHttps = (value: unknown): value is string =>
  typeof value === 'string' && /^https:\/\/[^\s/]+(\/\S*)?$/.test(value);

function applyTo(table: Fields | undefined, changes: unknown, keys: readonly string[]): string[] {
  if (!table) return [];
  const wanted = fieldsOf(changes);
  const changed = keys.filter((key) => isHttps(wanted[key]) && wanted[key] !== table[key]);
  for (const key of changed) table[key] = wanted[key];
  return changed;
}

export interface BootstrapTargets {
  /** Both tables are changed in place, for whoever reads them. */
  readonly updateBases?: UpdateBases;
  readonly bankBases?: BankBases;
  readonly setMirrors?: (mirrors: string[]) => unknown;
}

/** Returns the names of what has changed. */
export function applyBootstrap(doc: BootstrapDoc, targets: BootstrapTargets): string[] {
  const { updateBases, bankBases, setMirrors } = targets;
  const mirrors = listOf(doc.mirrors).filter(isHttps);
  const hasMirrors = mirrors.length > 0 && setMirrors !== undefined;
  if (hasMirrors) setMirrors(mirrors);
  return [
    ...applyTo(updateBases as Fields | undefined, doc.update, ['main', 'ru', 'world']).map(
      (key) => `update.${key}`,
    ),
    ...applyTo(bankBases as Fields | undefined, doc.bank, ['direct', 'ru']).map((key) => `bank.${key}`),
    ...(hasMirrors ? ['mirrors'] : []),
  ];
}
