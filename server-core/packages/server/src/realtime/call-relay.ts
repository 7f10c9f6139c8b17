/** Forwards the encrypted media of calls between the sockets that joined under the same call id. */
import type { EventEmitter } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { fieldsOf, parseJson } from '@tarvesk/wire';
import { type RawData, type Server, WebSocket, WebSocketServer } from 'ws';
import type { RelayTickets } from './types.ts';

const MAX_FRAME_BYTES = 2 * 1024 * 1024;
const MAX_LEGS = 4;
const MAX_CALL_ID = 64;
const JOIN_WITHIN_MS = 10_000;
/** Late media is worthless: a leg that lags this far behind loses frames instead of filling the memory. */
const MAX_WAITING_BYTES = 4 * 1024 * 1024;

class RelayLeg extends WebSocket {
  callId = '';
  isAlive = true;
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
}

export function createRelayHub({ relayTicketOk, joinWithinMs = JOIN_WITHIN_MS }: RelayHubOptions): RelayHub {
  const relayCalls = new Map<string, Set<RelayLeg>>();
  const relayWss = new WebSocketServer({
    noServer: true,
    WebSocket: RelayLeg,
    maxPayload: MAX_FRAME_BYTES,
    perMessageDeflate: false,
  });

  function join(leg: RelayLeg, data: RawData): void {
    const wish = joinWish(data);
    const legs = wish && relayCalls.get(wish.callId);
    if (!wish || !relayTicketOk(wish.callId, wish.ticket) || (legs && legs.size >= MAX_LEGS)) {
      leg.close();
      return;
    }
    leg.callId = wish.callId;
    if (legs) legs.add(leg);
    else relayCalls.set(wish.callId, new Set([leg]));
  }

  function forward(from: RelayLeg, data: RawData): void {
    for (const leg of relayCalls.get(from.callId) ?? []) {
      if (leg === from || leg.readyState !== WebSocket.OPEN || leg.bufferedAmount > MAX_WAITING_BYTES)
        continue;
      leg.send(data, { binary: true });
    }
  }

  function onMessage(this: RelayLeg, data: RawData): void {
    // Frames that were on their way when the leg was refused still arrive here.
    if (this.readyState !== WebSocket.OPEN) return;
    this.isAlive = true;
    if (this.callId) forward(this, data);
    else join(this, data);
  }

  function onClose(this: RelayLeg): void {
    const legs = relayCalls.get(this.callId);
    if (legs?.delete(this) && legs.size === 0) relayCalls.delete(this.callId);
  }

  function serve(leg: RelayLeg): void {
    const events: EventEmitter = leg;
    events.on('error', ignoreError).on('pong', markAlive).on('message', onMessage).on('close', onClose);
    setTimeout(() => {
      if (!leg.callId) leg.terminate();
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
    busy: () => relayCalls.size > 0,
    close() {
      relayWss.close();
      for (const leg of relayWss.clients) leg.terminate();
    },
  };
}

/** The first message of a leg; null when it is not one. */
function joinWish(data: RawData): { callId: string; ticket: string } | null {
  const { callId, ticket } = fieldsOf(parseJson(String(data)));
  if (!callId || String(callId).length > MAX_CALL_ID) return null;
  return { callId: String(callId), ticket: typeof ticket === 'string' ? ticket : '' };
}

function markAlive(this: RelayLeg): void {
  this.isAlive = true;
}

/** A broken leg closes by itself. */
function ignoreError(): void {}
