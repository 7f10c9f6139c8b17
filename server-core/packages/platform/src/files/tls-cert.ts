/** Each installation makes its own TLS key pair: a shared certificate would tell censors which servers to block. */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { createSecureContext } from 'node:tls';
import { fileURLToPath } from 'node:url';
import { writeFileAtomic } from './atomic-file.ts';

interface TlsPair {
  readonly key: Buffer;
  readonly cert: Buffer;
}

const FALLBACK_DIR = fileURLToPath(new URL('../../../transport/certs', import.meta.url));
const EDGE_NAMES = ['cdn', 'edge', 'static', 'media'] as const;
const TOOL_LIMIT_MS = 20_000;

const keyFile = (dir: string) => join(dir, 'key.pem');
const certFile = (dir: string) => join(dir, 'cert.pem');
const holdsPair = (dir: string) => existsSync(keyFile(dir)) && existsSync(certFile(dir));

const readPair = (dir: string): TlsPair => ({
  key: readFileSync(keyFile(dir)),
  cert: readFileSync(certFile(dir)),
});

const edgeHostName = (): string =>
  `${randomBytes(5).toString('hex')}.${EDGE_NAMES[(randomBytes(1)[0] ?? 0) % EDGE_NAMES.length]}.net`;

/**
 * Makes a key pair in `dir` unless there is one. Returns `dir`, or null when it has no pair afterwards. Never throws.
 */
export function ensureOwnCert(dir: string): string | null {
  if (holdsPair(dir)) return dir;
  let fresh: string | undefined;
  try {
    mkdirSync(dir, { recursive: true, mode: 0o700 });
    fresh = mkdtempSync(join(dir, 'new-'));
    execFileSync(
      'openssl',
      // biome-ignore format: one option a line hides what the command is
      ['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '3650',
        '-subj', `/CN=${edgeHostName()}`, '-keyout', keyFile(fresh), '-out', certFile(fresh)],
      { stdio: 'ignore', timeout: TOOL_LIMIT_MS },
    );
    const pair = readPair(fresh);
    // On a full disk openssl leaves empty files and reports success. This check throws for such files.
    createSecureContext(pair);
    // The old certificate is deleted first. After a crash between the two writes the folder has no pair, instead of two
    // files that don't fit.
    rmSync(certFile(dir), { force: true });
    writeFileAtomic(keyFile(dir), pair.key, 0o600);
    writeFileAtomic(certFile(dir), pair.cert, 0o644);
  } catch {
    // openssl is missing, the disk is full, or the folder is read-only. The program goes on without its own pair.
  } finally {
    if (fresh) rmSync(fresh, { recursive: true, force: true });
  }
  return holdsPair(dir) ? dir : null;
}

/** Reads the key pair for a TLS server from the first of the two folders that holds a readable one. */
export function tlsPair(ownDir = process.env.TARVESK_TLS_DIR, fallbackDir = FALLBACK_DIR): TlsPair {
  for (const dir of [ownDir, fallbackDir]) {
    if (!dir) continue;
    try {
      return readPair(dir);
    } catch {
      // The next folder may hold a readable pair.
    }
  }
  throw new Error(
    `нет TLS-сертификата для реле: установите openssl или положите key.pem/cert.pem в ${ownDir || fallbackDir}`,
  );
}
