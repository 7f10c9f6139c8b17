/** Forwards the encrypted media of a call between the WebSockets that have joined it. */
import type { EventEmitter } from 'node:events';
import type { Owner } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { type CallLeg, createCallTable, readJoinFrame } from '@tarvesk/relay';
import { createSocketDoor, type Guest } from '@tarvesk/service/socket-door';
import { WebSocket } from 'ws';
import type { Rules } from '../rules.ts';
import type { RelayTickets } from './relay-ticket.ts';

const MAX_FRAME_BYTES = 2 * 1024 * 1024;
const MAX_LEGS = 4;

class RelayLeg extends WebSocket implements CallLeg<Buffer> {
  guest: Guest | undefined;

  get owner(): Owner {
    return networkOf(this.guest?.address ?? '');
  }

  drop(): void {
    this.terminate();
  }
}

interface RelayHubOptions {
  relayTicketOk: RelayTickets['relayTicketOk'];
  clientIp?: Rules['clientIp'];
  joinWithinMs?: number;
  now?: () => number;
}

export function createRelayHub({ relayTicketOk, clientIp, joinWithinMs, now }: RelayHubOptions) {
  const table = createCallTable<RelayLeg, Buffer>({ maxLegs: MAX_LEGS, now });
  const door = createSocketDoor({
    WebSocket: RelayLeg,
    maxMessageBytes: MAX_FRAME_BYTES,
    takesAllAtOnce: true,
    admitWithinMs: joinWithinMs,
    clientIp,
    serve,
  });

  function onMessage(this: RelayLeg, data: Buffer): void {
    // Frames that were on their way when the server closed the socket still arrive here.
    if (this.readyState !== WebSocket.OPEN) return;
    if (table.has(this)) {
      table.forward(this, data);
      return;
    }
    const wish = readJoinFrame(data);
    if (!wish || !relayTicketOk(wish.callId, wish.ticket) || !table.join(wish.callId, this)) this.close();
    else this.guest?.admit();
  }

  function onClose(this: RelayLeg): void {
    table.leave(this);
  }

  function serve(leg: RelayLeg, guest: Guest): void {
    leg.guest = guest;
    const events: EventEmitter = leg;
    events.on('message', onMessage).on('close', onClose);
  }

  return {
    handleUpgrade: door.handleUpgrade,
    /** Closes the sockets that have been silent since the last heartbeat. */
    heartbeat() {
      for (const leg of door.sockets) if (!door.probe(leg)) leg.terminate();
    },
    /** Whether a call is being relayed. */
    busy: (): boolean => table.calls.size > 0,
    close: door.close,
  };
}
