/** Forwards the encrypted media of calls between the WebSockets that joined under the same call id. */
import type { EventEmitter } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type CallLeg, createCallTable, readJoinFrame } from '@tarvesk/relay';
import { type Server, WebSocket, WebSocketServer } from 'ws';
import type { RelayTickets } from './relay-ticket.ts';

const MAX_FRAME_BYTES = 2 * 1024 * 1024;
const MAX_LEGS = 4;
const JOIN_WITHIN_MS = 10_000;

class RelayLeg extends WebSocket implements CallLeg<Buffer> {
  isAlive = true;

  waitingBytes(): number {
    return this.bufferedAmount;
  }

  drop(): void {
    this.terminate();
  }
}

export interface RelayHub {
  readonly relayWss: Server<typeof RelayLeg>;
  handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  /** Drops the legs that have been silent since the last call. */
  heartbeat(): void;
  /** Whether a call is being relayed. */
  busy(): boolean;
  close(): void;
}

interface RelayHubOptions {
  relayTicketOk: RelayTickets['relayTicketOk'];
  joinWithinMs?: number;
  now?: () => number;
}

export function createRelayHub({
  relayTicketOk,
  joinWithinMs = JOIN_WITHIN_MS,
  now,
}: RelayHubOptions): RelayHub {
  const table = createCallTable<RelayLeg, Buffer>({ maxLegs: MAX_LEGS, now });
  const relayWss = new WebSocketServer({
    noServer: true,
    WebSocket: RelayLeg,
    maxPayload: MAX_FRAME_BYTES,
    perMessageDeflate: false,
  });

  function onMessage(this: RelayLeg, data: Buffer): void {
    // Frames that were on their way when the leg was refused still arrive here.
    if (this.readyState !== WebSocket.OPEN) return;
    this.isAlive = true;
    if (table.has(this)) {
      table.forward(this, data);
      return;
    }
    const wish = readJoinFrame(data);
    if (!wish || !relayTicketOk(wish.callId, wish.ticket) || !table.join(wish.callId, this)) this.close();
  }

  function onClose(this: RelayLeg): void {
    table.leave(this);
  }

  function serve(leg: RelayLeg): void {
    const events: EventEmitter = leg;
    events.on('error', ignoreError).on('pong', markAlive).on('message', onMessage).on('close', onClose);
    setTimeout(() => {
      if (!table.has(leg)) leg.terminate();
    }, joinWithinMs).unref();
  }

  return {
    relayWss,
    handleUpgrade: (request, socket, head) => relayWss.handleUpgrade(request, socket, head, serve),
    heartbeat() {
      for (const leg of relayWss.clients) {
        if (!leg.isAlive) {
          leg.terminate();
          continue;
        }
        leg.isAlive = false;
        if (leg.readyState === WebSocket.OPEN) leg.ping();
      }
    },
    busy: () => table.calls.size > 0,
    close() {
      relayWss.close();
      for (const leg of relayWss.clients) leg.terminate();
    },
  };
}

function markAlive(this: RelayLeg): void {
  this.isAlive = true;
}

/** A broken leg closes by itself. */
function ignoreError(): void {}
