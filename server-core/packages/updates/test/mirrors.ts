/** Update mirrors for tests. */
import type { ServerResponse } from 'node:http';
import type { TestContext } from 'node:test';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import { sha256Hex, signManifest } from '@tarvesk/network/releases';
import { type ZipFile, zip } from '../../../../build/release/zip.ts';
import { serve } from '../../../../tests/ports.ts';
import type { Tree } from './installed.ts';

const pair = ed25519Pair();
export const KEY = bytesToHex(pair.publicKey);
export const signed = (manifest: object) => signManifest(manifest, bytesToHex(pair.privateKey));

type Answer = Uint8Array | string | ((response: ServerResponse) => void);

/** Files by their path. */
export async function mirror(t: TestContext, files: Record<string, Answer>): Promise<string> {
  return serve(t, (request, response) => {
    const answer = files[(request.url ?? '').replace(/\?.*/, '')];
    if (answer === undefined) response.writeHead(404).end();
    else if (typeof answer === 'function') answer(response);
    else response.end(answer);
  });
}

/** Sends for as long as anybody reads. */
export function endless(response: ServerResponse): void {
  const piece = Buffer.alloc(64 * 1024, '[');
  const more = () => {
    while (response.writable && response.write(piece));
  };
  response.on('drain', more);
  more();
}

export const archiveOf = (files: Tree, more: readonly ZipFile[] = []): Buffer =>
  zip([...Object.entries(files).map(([name, text]) => ({ name, data: Buffer.from(text) })), ...more]);

/** A manifest that offers the archive under `key`. */
export const offer = (version: string, key: string, archive: Uint8Array, more: object = {}): string =>
  JSON.stringify(
    signed({
      version,
      files: { [key]: { url: 'https://a.test/x/app.zip', sha256: sha256Hex(archive), size: archive.length } },
      ...more,
    }),
  );
