/** Puts a program's parts together, opens its ports and ends it in order. */
import type { Server } from 'node:http';
import type { Handler } from './handler.ts';
import { openListeners, type Tls } from './listeners.ts';
import { closeParts, endParts, type Part, startJobs, stopParts } from './part.ts';
import type { Route } from './route.ts';

const LAST_ANSWERS_MS = 5000;

export interface ServiceOptions<Request, Access> {
  /** The parts in the order in which they were made. They end in reverse: the part that holds the files stands first. */
  readonly parts: readonly Part<Request, Access>[];
  /** `(routes) => createHandler({ routes, … })`. */
  readonly handler: (routes: readonly Route<Request, Access>[]) => Handler;
  /** 0 is any free port. */
  readonly ports: readonly number[];
  /** The address to listen on; all when absent. */
  readonly host?: string | undefined;
  readonly tls?: Tls | null;
  readonly log: (line: string) => void;
  /** Called for a port that could not be opened. By default the log says so. */
  readonly skipped?: (port: number, error: NodeJS.ErrnoException) => void;
}

export interface Service {
  /** The ports that were asked for, and those that are open. */
  readonly ports: readonly number[];
  readonly boundPorts: readonly number[];
  /** The open servers by port, in the order in which they opened. */
  readonly servers: ReadonlyMap<number, Server>;
  /** Answers a request that came through a mailbox or inside a frame. */
  readonly take: Handler['take'];
  /** Begins the end of the program: it takes no new work, and its last answers get a few seconds. */
  closeAll(): void;
  readonly closed: Promise<void>;
}

/** Resolves once all parts have started, even if no port could be opened. When one fails to start, all are ended. */
export async function openService<Request, Access>(
  options: ServiceOptions<Request, Access>,
): Promise<Service> {
  const service = await open(options);
  try {
    for (const { start } of options.parts) await start?.(service);
    return service;
  } catch (error) {
    service.closeAll();
    await service.closed;
    throw error;
  }
}

/** Opens a program that needs its one port. Throws the reason when that can't be opened. */
export async function openServiceAt<Request, Access>(
  port: number,
  options: Omit<ServiceOptions<Request, Access>, 'ports' | 'skipped'>,
): Promise<Service & { readonly port: number; readonly server: Server }> {
  let refusal: NodeJS.ErrnoException | undefined;
  const service = await openService({
    ...options,
    ports: [port],
    skipped(_, error) {
      refusal = error;
    },
  });
  for (const [bound, server] of service.servers) return { ...service, port: bound, server };
  service.closeAll();
  await service.closed;
  throw refusal;
}

async function open<Request, Access>(options: ServiceOptions<Request, Access>): Promise<Service> {
  const { parts, ports, host, tls, log } = options;
  const skipped =
    options.skipped ?? ((port, error) => log(`⚠ порт :${port} не открыт: ${error.code ?? error.message}`));
  const running: Pick<Part<Request, Access>, 'stop' | 'close'>[] = [...parts];
  try {
    const handler = options.handler(parts.flatMap(({ routes = [] }) => routes));
    running.push(
      startJobs(
        parts.flatMap(({ jobs = [] }) => jobs),
        log,
      ),
    );
    const upgrades = new Map(parts.flatMap((part) => Object.entries(part.upgrades ?? {})));
    const { servers, cut } = await openListeners({
      ports,
      host,
      tls,
      handler,
      upgrades,
      skipped,
      log,
    });
    return {
      ports,
      boundPorts: [...servers.keys()].sort((a, b) => a - b),
      servers,
      take: handler.take,
      ...createEnd([...servers.values()], cut, running, log),
    };
  } catch (error) {
    await endParts(running, log);
    throw error;
  }
}

function createEnd(
  servers: readonly Server[],
  cut: () => void,
  parts: readonly Pick<Part<never, never>, 'stop' | 'close'>[],
  log: (line: string) => void,
): Pick<Service, 'closeAll' | 'closed'> {
  // Without an open port no server has to close. The program still uses its parts then, until `closeAll` is called.
  const asked = Promise.withResolvers<void>();
  const ended = servers.map((server) => new Promise((done) => server.once('close', done)));
  const closed = Promise.all([asked.promise, ...ended]).then(() => closeParts(parts, log));

  let closing = false;
  return {
    closed,
    closeAll() {
      if (closing) return;
      closing = true;
      asked.resolve();
      for (const server of servers) server.close();
      stopParts(parts, log);
      // A closed server no longer ends requests that never arrive whole, and each would keep the process alive.
      setTimeout(cut, LAST_ANSWERS_MS).unref();
    },
  };
}
