/** The signed document with new addresses of the network's services: whether it is valid, and what it changes. */
import { verifyDoc } from '@tarvesk/crypto/signed-document';
import { type Fields, fieldsOf, isFields, listOf } from '@tarvesk/wire';

export interface BootstrapDoc {
  readonly kind: 'bootstrap';
  readonly v: 1;
  /** When the document was issued, Unix seconds. */
  readonly at: number;
  /** Until when the document is valid, Unix seconds. */
  readonly exp: number;
  readonly update?: Partial<UpdateBases>;
  readonly bank?: Partial<BankBases>;
  readonly mirrors?: readonly string[];
  readonly note?: string;
  readonly sig: string;
}

/** Addresses from which programs fetch their new releases. */
export interface UpdateBases {
  main: string;
  ru: string;
  world: string;
}

/** The address of the wallet service, and that of a proxy for it. */
export interface BankBases {
  direct: string;
  ru: string;
}

export type BootstrapCheck =
  | { readonly ok: true }
  | { readonly ok: false; readonly why: 'shape' | 'sig' | 'expired' | 'future' | 'older' };

/** How far in the future a document may be dated. The device's clock may be slow. */
const AHEAD_SECONDS = 86_400;

export const isBootstrap = (doc: unknown): doc is BootstrapDoc =>
  isFields(doc) && doc.kind === 'bootstrap' && typeof doc.at === 'number' && typeof doc.exp === 'number';

/** Checks a document. It must not be older than the last accepted one, from `prevAt`. Times are Unix seconds. */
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

/** Only encrypted addresses are taken from the document. */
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
  /** The host's tables of addresses. They are changed in place, so that all parts of the program use the new ones. */
  readonly updateBases?: UpdateBases;
  readonly bankBases?: BankBases;
  readonly setMirrors?: (mirrors: string[]) => unknown;
}

/** Puts the document's addresses into use, and returns the names of those that have changed. */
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
