/** The signed channel between the nodes of a cluster: only listed nodes are heard, and only fresh messages. */
import { bytesToHex, hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Sign, ed25519Verify } from '@tarvesk/crypto/primitives';
import { CLUSTER_PATH, fieldsOf, isNestedDeeper, parseJson } from '@tarvesk/wire';
import type { NodeDialer } from './dialer.ts';

export interface ClusterEnvelope {
  from: string;
  /** In seconds. */
  ts: number;
  /** The message's JSON, exactly as it was signed. */
  body: string;
  sig: string;
}

export interface Peer {
  readonly url: string;
  /** Empty until learned. */
  pub: string;
  /** 0 while it answers; absent before the first look. */
  silentSince?: number;
}

const FRESH_SEC = 120;
const SEND_MS = 6000;
/** What can be read but not written out again would end every later exchange of journals. */
const MAX_DEPTH = 100;
/** An envelope has four; later versions may add some. */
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
  /** Shared with the manager, which fills in the keys as it learns them. */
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
    /** Returns at once; what is lost is made good by the next exchange of journals. */
    send(id: string, message: unknown) {
      const peer = peers.get(id);
      if (!peer) return;
      const body = JSON.stringify(signEnvelope(selfId, privHex, message, seconds()));
      dial(peer, CLUSTER_PATH, { body, timeoutMs: SEND_MS }).catch(() => {});
    },
    handleIncoming(rawBody: string): NodeVerdict {
      // An envelope is one flat object. Anybody can post here, and many small parts take long to read, and much room.
      const envelope = isNestedDeeper(rawBody, 1, MAX_FIELDS) ? undefined : parseJson(rawBody);
      if (envelope === undefined) return { ok: false, error: 'bad json' };
      const { from, body } = fieldsOf(envelope);
      const peer = typeof from === 'string' ? peers.get(from) : undefined;
      if (!peer || typeof from !== 'string') return { ok: false, error: 'unknown peer' };
      if (!verifyEnvelope(envelope, peer.pub, seconds())) return { ok: false, error: 'bad sig' };
      const message = isNestedDeeper(String(body), MAX_DEPTH) ? undefined : parseJson(String(body));
      if (message === undefined) return { ok: false, error: 'bad body' };
      handler(from, message);
      return { ok: true, from };
    },
  };
}

export type NodeChannel = ReturnType<typeof makeHttpTransport>;
