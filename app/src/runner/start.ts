/**
 * Starts the homeserver with the operator's settings. While a former one is still ending, it tries again for some seconds.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { AppError, errorMessage } from '@tarvesk/basics';
import { createServer, type HomeserverHandle } from '@tarvesk/server';
import type { Overrides } from '../settings/overrides.ts';
import { OVERRIDES } from './messages.ts';

const AGAIN_MS = 1000;
/**
 * How long the start is tried again while the data folder or a port is taken. A homeserver whose application was killed
 * holds the folder for some seconds. A taken port belongs to another program, and the operator should hear of that
 * soon.
 */
const PATIENCE_MS: Readonly<Record<string, number>> = { DATA_FOLDER_IN_USE: 8000, NO_PORT: 2000 };

/** Takes the operator's settings. There are none when somebody starts the homeserver by hand. */
export function takeOverrides(env: NodeJS.ProcessEnv): Partial<Overrides> {
  const text = env[OVERRIDES];
  delete env[OVERRIDES];
  if (!text) return {};
  try {
    return JSON.parse(text);
  } catch (error) {
    // The homeserver must not start with default settings: it would open other ports, and keep its accounts in memory only.
    throw new AppError(`настройки сервера не читаются: ${errorMessage(error)}`);
  }
}

async function open(overrides: Partial<Overrides>): Promise<HomeserverHandle> {
  const server = await createServer(overrides as Parameters<typeof createServer>[0]);
  if (server.boundPorts.length > 0) return server;
  server.closeAll();
  await server.closed;
  const ports = overrides.ports ?? [server.port];
  throw new AppError(`порт ${ports.join(', ')} занят другой программой или запрещён`, { code: 'NO_PORT' });
}

export async function startServer(overrides: Partial<Overrides>): Promise<HomeserverHandle> {
  /** When each kind of failure first occurred, by error code. */
  const since = new Map<string, number>();
  for (;;) {
    try {
      return await open(overrides);
    } catch (error) {
      const { code } = Object(error);
      const now = performance.now();
      since.set(code, since.get(code) ?? now);
      if (now - (since.get(code) ?? now) >= (PATIENCE_MS[code] ?? 0)) throw error;
    }
    await delay(AGAIN_MS);
  }
}
