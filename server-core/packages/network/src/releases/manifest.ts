/** The description of a release. The maintainers sign it, so it doesn't matter which mirror it comes from. */
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { canonicalDoc, signDoc, verifyDoc } from '@tarvesk/crypto/signed-document';
import { BUILD_SETTINGS } from './build-settings.ts';

export interface ReleasePackage {
  readonly name?: string;
  readonly url?: string;
  readonly sha256?: string;
  readonly size?: number;
}

export interface ReleaseManifest {
  readonly version: string;
  readonly notes?: string;
  /** The program that the release is for. */
  readonly product?: string;
  readonly expires?: string;
  /** The packages by name. Each program knows the name of its own package, such as `mac` or `server2`. */
  readonly files?: Readonly<Record<string, ReleasePackage | undefined>>;
  readonly sig: string;
}

/** A release must be signed with one of these keys. */
export const UPDATE_PUBKEYS: readonly string[] = BUILD_SETTINGS.updateKeys;
export const UPDATE_PUBKEY: string = UPDATE_PUBKEYS[0] ?? '';

export const canonicalManifest = canonicalDoc;
export const signManifest = signDoc;
export const sha256Hex = (bytes: Uint8Array): string => bytesToHex(sha256(bytes));

/** Whether the value is a manifest that one of the keys has signed. Never throws. */
export const verifyManifest = (
  manifest: unknown,
  keys: string | readonly string[] = UPDATE_PUBKEYS,
): manifest is ReleaseManifest =>
  typeof manifest === 'object' &&
  manifest !== null &&
  'version' in manifest &&
  Boolean(manifest.version) &&
  verifyDoc(manifest, keys);

/** A release without a readable date of expiry never expires. */
export const isExpired = ({ expires }: Pick<ReleaseManifest, 'expires'>, now: number): boolean =>
  Date.parse(String(expires ?? '')) < now;

export type Platform = 'mac' | 'win' | 'linux';

export const platformKey = (platform: string): Platform =>
  platform === 'darwin' ? 'mac' : platform === 'win32' ? 'win' : 'linux';

/** The desktop application's package for a platform. */
export function pickFile(
  manifest: Pick<ReleaseManifest, 'files'>,
  platform: string,
): (ReleasePackage & { platform: Platform; name: string; sha256: string }) | null {
  const key = platformKey(platform);
  const file = manifest.files?.[key];
  return file?.name && file.sha256 ? { ...file, name: file.name, sha256: file.sha256, platform: key } : null;
}
