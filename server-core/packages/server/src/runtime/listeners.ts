/** Opening the ports: each serves the same handler, some of them over TLS; a port that is taken is skipped. */
import { readFileSync } from 'node:fs';
import {
  createServer as createHttpServer,
  type IncomingMessage,
  type RequestListener,
  type Server,
  type ServerOptions,
} from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import type { Socket } from 'node:net';
import { createSecureContext } from 'node:tls';
import { errorMessage } from '@tarvesk/platform';
import type { Config } from '../config/index.ts';
import type { Overrides } from './settings.ts';

type UpgradeHandler = (request: IncomingMessage, socket: Socket, head: Buffer) => void;

interface TlsOptions {
  readonly cert: Buffer;
  readonly key: Buffer;
}

interface Listeners {
  /** In the order in which they finished binding. */
  readonly servers: readonly Server[];
  readonly boundPorts: readonly number[];
  readonly primary: Server | undefined;
}

export function portList(cfg: Config, overrides: Overrides): number[] {
  const configured = Array.isArray(cfg.ports) && cfg.ports.length > 0 ? cfg.ports : [cfg.port];
  const ports = Array.isArray(overrides.ports)
    ? overrides.ports
    : overrides.port != null
      ? [cfg.port]
      : configured;
  return [...new Set(ports)].filter((port) => Number.isInteger(port) && port > 0);
}

export function readTls(cfg: Config, log: (line: string) => void): TlsOptions | null {
  if (!cfg.tlsCert || !cfg.tlsKey) return null;
  try {
    const options = { cert: readFileSync(cfg.tlsCert), key: readFileSync(cfg.tlsKey) };
    // Files caught half-written, or of two different pairs, would otherwise stop every port from opening.
    createSecureContext(options);
    return options;
  } catch (error) {
    log(`⚠ TLS не загружен (${errorMessage(error)}) — TLS-порты будут обычным HTTP`);
    return null;
  }
}

const KEEP_ALIVE_MS = 75_000;
/** A caller that stops reading would otherwise hold its reply in memory for ever. */
const STALLED_MS = 5 * 60_000;
/** Some HTTP clients offer a newer protocol with their first request, and expect an ordinary answer. */
const UPGRADES: ServerOptions = {
  shouldUpgradeCallback: ({ headers }) => headers.upgrade?.toLowerCase() === 'websocket',
};
const SILENT_ERRORS = new Set(['EADDRINUSE', 'EACCES']);

interface OpenOptions {
  readonly ports: readonly number[];
  readonly cfg: Config;
  readonly tls: TlsOptions | null;
  readonly handler: RequestListener;
  readonly upgrade: UpgradeHandler;
  readonly log: (line: string) => void;
}

export async function openListeners({
  ports,
  cfg,
  tls,
  handler,
  upgrade,
  log,
}: OpenOptions): Promise<Listeners> {
  const bound: { port: number; server: Server }[] = [];
  const open = (port: number) =>
    new Promise<void>((done) => {
      const server =
        tls && cfg.tlsPorts.includes(port)
          ? createHttpsServer({ ...tls, ...UPGRADES }, handler)
          : createHttpServer(UPGRADES, handler);
      // Longer than a client or a proxy keeps an idle connection, so that none is closed under a request.
      server.keepAliveTimeout = KEEP_ALIVE_MS;
      server.timeout = STALLED_MS;
      server.on('upgrade', upgrade);
      const skip = (error: NodeJS.ErrnoException) => {
        if (!SILENT_ERRORS.has(error.code ?? ''))
          log(`порт :${port} пропущен: ${error.code ?? error.message}`);
        done();
      };
      server.once('error', skip);
      const onListening = () => {
        server.off('error', skip);
        server.on('error', (error) => log(`⚠ порт :${port}: ${errorMessage(error)}`));
        bound.push({ port, server });
        done();
      };
      try {
        server.listen(port, onListening);
      } catch (error) {
        // A number that is no port is refused at once, not by an event.
        skip(error as NodeJS.ErrnoException);
      }
    });
  await Promise.all(ports.map(open));
  return {
    servers: bound.map(({ server }) => server),
    boundPorts: bound.map(({ port }) => port).sort((a, b) => a - b),
    primary: (bound.find(({ port }) => port === cfg.port) ?? bound[0])?.server,
  };
}
