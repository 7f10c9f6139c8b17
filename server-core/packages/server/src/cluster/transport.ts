/** The signed channel between the nodes of a cluster. Only messages of listed nodes are taken, and only fresh ones. */
import { bytesToHex, hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Sign, ed25519Verify } from '@tarvesk/crypto/primitives';
import { CLUSTER_PATH, fieldsOf, isNestedDeeper, parseJson } from '@tarvesk/wire';
import type { NodeDialer } from './dialer.ts';

export interface ClusterEnvelope {
  from: string;
  /** When the message was signed, in seconds. */
  ts: number;
  /** The message's JSON, exactly as it was signed. */
  body: string;
  sig: string;
}

export interface Peer {
  readonly url: string;
  /** The node's public key. Empty until it is learned. */
  pub: string;
  /** Since when the node has not answered. 0 while it answers, undefined before it was first asked. */
  silentSince?: number;
}

const FRESH_SEC = 120;
const SEND_MS = 6000;
/** An envelope has four fields. Later releases may add some. */
const MAX_FIELDS = 20;

const signedText = (from: unknown, ts: unknown, body: string): Uint8Array => utf8(`${from}\n${ts}\n${body}`);
const nowInSeconds = (): number => Math.floor(Date.now() / 1000);

export function signEnvelope(
  selfId: string,
  privHex: string,
  message: unknown,
  ts = nowInSeconds(),
): ClusterEnvelope {
  const body = JSON.stringify(message);
  const sig = bytesToHex(ed25519Sign(hexToBytes(privHex), signedText(selfId, ts, body)));
  return { from: selfId, ts, body, sig };
}

function verifyEnvelope(envelope: unknown, pubHex: string, nowSec: number): boolean {
  const { from, ts, body, sig } = fieldsOf(envelope);
  if (!from || typeof sig !== 'string' || typeof body !== 'string') return false;
  if (!(Math.abs(nowSec - (Number(ts) || 0)) <= FRESH_SEC)) return false;
  try {
    return ed25519Verify(hexToBytes(pubHex), signedText(from, ts, body), hexToBytes(sig));
  } catch {
    return false;
  }
}

type NodeVerdict = { ok: true; from: string } | { ok: false; error: string };
type MessageHandler = (from: string, message: unknown) => void;

interface TransportOptions {
  readonly selfId: string;
  readonly privHex: string;
  /** The other nodes. The manager fills in their keys as it learns them. */
  readonly peers: ReadonlyMap<string, Peer>;
  readonly dial: NodeDialer;
  readonly now?: () => number;
}

export function makeHttpTransport({ selfId, privHex, peers, dial, now = Date.now }: TransportOptions) {
  const seconds = () => Math.floor(now() / 1000);
  let handler: MessageHandler = () => {};
  return {
    onMessage(next: MessageHandler) {
      handler = next;
    },
    /** Sends a message without waiting. If it is lost, the next exchange of journals makes up for it. */
    send(id: string, message: unknown) {
      const peer = peers.get(id);
      if (!peer) return;
      const body = JSON.stringify(signEnvelope(selfId, privHex, message, seconds()));
      dial(peer, CLUSTER_PATH, { body, timeoutMs: SEND_MS }).catch(() => {});
    },
    handleIncoming(rawBody: string): NodeVerdict {
      // Anybody can post here, and JSON of countless small parts takes long to parse. A genuine envelope is one flat
      // object, so a text with more parts is refused unparsed.
      const envelope = isNestedDeeper(rawBody, 1, MAX_FIELDS) ? undefined : parseJson(rawBody);
      if (envelope === undefined) return { ok: false, error: 'bad json' };
      const { from, body } = fieldsOf(envelope);
      const peer = typeof from === 'string' ? peers.get(from) : undefined;
      if (!peer || typeof from !== 'string') return { ok: false, error: 'unknown peer' };
      if (!verifyEnvelope(envelope, peer.pub, seconds())) return { ok: false, error: 'bad sig' };
      const message = parseJson(String(body));
      if (message === undefined) return { ok: false, error: 'bad body' };
      handler(from, message);
      return { ok: true, from };
    },
  };
}

export type NodeChannel = ReturnType<typeof makeHttpTransport>;
