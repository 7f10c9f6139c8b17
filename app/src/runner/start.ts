/** Starts the homeserver with the operator's settings, waiting a moment for a predecessor that still ends. */
import { setTimeout as delay } from 'node:timers/promises';
import { AppError, errorMessage } from '@tarvesk/basics';
import { createServer, type HomeserverHandle } from '@tarvesk/server';
import type { Overrides } from '../settings/overrides.ts';
import { OVERRIDES } from './messages.ts';

const AGAIN_MS = 1000;
/**
 * What a process that is just ending leaves behind in a moment. A killed application's homeserver needs some seconds on a busy
 * computer, and holds the data folder until then; another program keeps its port, and the operator soon wants to know.
 */
const PATIENCE_MS: Readonly<Record<string, number>> = { DATA_FOLDER_IN_USE: 8000, NO_PORT: 2000 };

/** Started without any, as by hand, the homeserver has its own. */
export function takeOverrides(env: NodeJS.ProcessEnv): Partial<Overrides> {
  const text = env[OVERRIDES];
  delete env[OVERRIDES];
  if (!text) return {};
  try {
    return JSON.parse(text);
  } catch (error) {
    // Its own settings would open other ports and keep accounts in memory only.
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
  /** By what is missing: when that was seen first. */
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
