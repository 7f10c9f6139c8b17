/**
 * Tells which signed update documents a host may believe. For each release manifest, in this order:
 *
 * ```js
 * const keys = effectiveKeys(builtInKeys, storedKeysInfo);
 * const counts =
 *   verifyManifest(manifest, keys) && manifest.product === OURS && !isExpired(manifest, Date.now()) &&
 *   rollbackOk(manifest.version, high);
 * if (counts) high = bumpHigh(manifest.version, high);
 * ```
 *
 * Product and expiry come before the mark: otherwise one manifest of another program with a higher version would end this
 * one's updates for good. Keep one mark for each product, and drop it when the key that signed it is revoked.
 */
import { verifyDoc } from '@tarvesk/crypto/signed-document';
import { cmpVersion } from '@tarvesk/network/releases';
import { isFields, listOf } from '@tarvesk/wire';

export { canonicalDoc, signDoc, verifyDoc } from '@tarvesk/crypto/signed-document';
export { cmpVersion, isExpired, type ReleaseManifest, verifyManifest } from '@tarvesk/network/releases';

/** The result of checking a keys manifest, which is a list of release keys that a root key has signed. */
export type KeysInfo =
  | {
      readonly ok: true;
      /** When the manifest was issued, Unix seconds. */
      readonly at: number;
      readonly active: readonly string[];
      readonly revoked: readonly string[];
    }
  | { readonly ok: false };

type Keys = string | readonly string[];

/** How far in the future a keys manifest may be dated. With a later date it would make all coming ones look old. */
const AHEAD_SECONDS = 86_400;
const PUBLIC_KEY = /^[0-9a-f]{64}$/i;

/** Whether a release may follow the highest version that was seen. An older one could bring back faults that were mended. */
export const rollbackOk = (version: unknown, high?: string | null): boolean =>
  !high || cmpVersion(version, high) >= 0;

/** The highest version that was seen, once the manifest of `version` was found valid. */
export const bumpHigh = (version: unknown, high?: string | null): string =>
  !high || cmpVersion(version, high) > 0 ? String(version) : high;

/** Checks a keys manifest. `now` is in Unix seconds. Never fails. */
export function verifyKeysManifest(doc: unknown, rootKeys: Keys, now = Date.now() / 1000): KeysInfo {
  if (!isFields(doc) || doc.kind !== 'keys' || !Array.isArray(doc.keys)) return { ok: false };
  if (!verifyDoc(doc, rootKeys)) return { ok: false };
  const { at } = doc;
  if (typeof at !== 'number' || at > now + AHEAD_SECONDS) return { ok: false };
  const active: string[] = [];
  const revoked: string[] = [];
  for (const entry of listOf(doc.keys)) {
    if (!isFields(entry) || typeof entry.pub !== 'string' || !PUBLIC_KEY.test(entry.pub)) continue;
    const pub = entry.pub.toLowerCase();
    if (entry.revoked) revoked.push(pub);
    else if (typeof entry.exp !== 'number' || entry.exp >= now) active.push(pub);
  }
  return { ok: true, at, active, revoked };
}

/** The release keys in force. There is always at least one: if all were revoked, a client would get no more updates. */
export function effectiveKeys(builtin: Keys, info?: KeysInfo | null): string[] {
  const own = [builtin].flat().map((key) => key.toLowerCase());
  if (!info?.ok) return own;
  const inForce = [...own, ...info.active].filter((key) => !info.revoked.includes(key));
  return inForce.length > 0 ? [...new Set(inForce)] : own;
}

/** Whether a newly verified keys manifest takes the place of the stored one. */
export const keysNewer = (fresh: KeysInfo, stored?: KeysInfo | null): boolean =>
  !stored?.ok || (fresh.ok && fresh.at > stored.at);
