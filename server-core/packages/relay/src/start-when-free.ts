/** Starts a service whose port may still be taken, for example by a program that is just ending. */
import { fieldsOf } from '@tarvesk/basics';

const AGAIN_MS = 60_000;

interface Outcome<Service> {
  readonly up: (service: Service) => void;
  /** Called when the first try fails. */
  readonly down: (error: unknown) => void;
}

export interface Started<Service> {
  /** The service, or null as long as it doesn't run. */
  readonly service: Service | null;
  close(): void;
}

/**
 * Starts the service, and resolves after the first try. Further tries follow only if the port is taken: other failures
 * would repeat themselves.
 */
export async function startWhenFree<Service extends { close(): void }>(
  create: () => Promise<Service>,
  { up, down }: Outcome<Service>,
): Promise<Started<Service>> {
  let service: Service | null = null;
  let again: NodeJS.Timeout | undefined;
  let isClosed = false;

  async function attempt(isFirst: boolean): Promise<void> {
    try {
      const made = await create();
      if (isClosed) {
        made.close();
        return;
      }
      service = made;
      up(made);
    } catch (error) {
      if (isFirst) down(error);
      if (!isClosed && fieldsOf(error).code === 'EADDRINUSE')
        again = setTimeout(attempt, AGAIN_MS, false).unref();
    }
  }
  await attempt(true);
  return {
    get service() {
      return service;
    },
    close() {
      isClosed = true;
      clearTimeout(again);
      service?.close();
    },
  };
}
