/** Keeps the port of a service that is not running, and calls it when somebody comes. */
import { connect, createServer, type Socket } from 'node:net';
import { pipeline } from 'node:stream';

interface DoorwayNeeds {
  readonly port: number;
  readonly host: string;
  /** Whether it is needed for another reason than a caller at the port. Asked now and then. */
  readonly isNeeded: () => boolean;
  readonly lookEveryMs: number;
  /** The port is free again. `callers` wait for the service; more of them may come until it listens. */
  readonly open: (callers: readonly Socket[]) => void;
}

export interface Doorway {
  close(): void;
}

export function keepDoorway({ port, host, isNeeded, lookEveryMs, open }: DoorwayNeeds): Doorway {
  const callers: Socket[] = [];
  const server = createServer({ pauseOnConnect: true }, (caller) => {
    // Who hangs up before the service is there is passed on as an end.
    caller.on('error', () => {});
    callers.push(caller);
    call();
  });
  const look = setInterval(() => isNeeded() && call(), lookEveryMs).unref();
  let isOpen = false;

  function close(): void {
    isOpen = true;
    clearInterval(look);
    server.close();
  }
  function call(): void {
    if (isOpen) return;
    close();
    open(callers);
  }
  // The port is somebody else's now: the service itself tells of it.
  server.on('error', call);
  server.listen(port, host);
  return { close };
}

/** Joins a caller who came to the doorway with the service that listens there now. */
export function passOn(caller: Socket, port: number, host: string): void {
  const way = connect(port, host === '0.0.0.0' || host === '::' ? 'localhost' : host);
  pipeline(caller, way, caller, () => {});
}
