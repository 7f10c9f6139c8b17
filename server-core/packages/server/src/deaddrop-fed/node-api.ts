/** A homeserver's requests to dead-drop nodes. Strangers run them: answers are limited in size, and not trusted. */

import { type Drop, isMsgId, putRequest, type ServerRecord } from '@tarvesk/network';
import { isSuccess, jsonPost, PEER_ANSWER, type PeerClient, type PeerRequest } from '@tarvesk/platform';
import { asText, fieldsOf, isFields, listOf } from '@tarvesk/wire';

const SHORT_MS = 5000;
const BLOB_MS = 8000;

export interface ListedBlob {
  msgId: string;
  size: number;
  at: number;
}

export interface NodeHealth {
  nodeId: string;
  uptimeMs: number;
  acks: number;
  bytes: number;
}

const finite = (value: unknown): number => (Number.isFinite(value) ? Number(value) : 0);

export function createNodeApi(peers: PeerClient) {
  async function ask(request: Omit<PeerRequest, 'timeoutMs'> & { timeoutMs?: number }) {
    const answer = await peers.askJson({ timeoutMs: SHORT_MS, ...request });
    if (!isFields(answer)) throw new Error('no object');
    return answer;
  }

  const post = (endpoint: string, path: string, body: object, maxBytes: number = PEER_ANSWER.health) =>
    ask({
      endpoint,
      path,
      ...jsonPost(body),
      maxBytes,
    });

  return {
    async health(endpoint: string): Promise<NodeHealth> {
      const health = await ask({ endpoint, path: '/dd/health', maxBytes: PEER_ANSWER.health });
      return {
        nodeId: asText(health.nodeId),
        uptimeMs: finite(health.uptimeMs),
        acks: finite(health.acks),
        bytes: finite(health.bytes),
      };
    },
    /** The records that the node lists, unchecked. */
    async listed(endpoint: string, list: 'registry' | 'directory'): Promise<unknown[]> {
      return listOf((await ask({ endpoint, path: `/${list}/list`, maxBytes: PEER_ANSWER.list })).records);
    },
    async announce(endpoint: string, record: ServerRecord) {
      await post(endpoint, '/directory/announce', { records: [record] }).catch(() => {
        // The node can't be reached. It gets the record with the next announcement, or from another node.
      });
    },
    /**
     * Puts a packet on the node. False when the node refuses it. A packet that the node has already, or knows to be
     * delivered, counts as taken.
     */
    async put(endpoint: string, drop: Drop): Promise<boolean> {
      const limits = { timeoutMs: BLOB_MS, maxBytes: PEER_ANSWER.health };
      return (await ask({ endpoint, ...putRequest(drop), ...limits })).ok === true;
    },
    /** Lists packets that came after `since`, mostly the oldest first. One that the node repeats is listed once. */
    async poll(endpoint: string, mailbox: string, since = 0): Promise<ListedBlob[]> {
      const body = since > 0 ? { mailbox, since } : { mailbox };
      const { items } = await post(endpoint, '/dd/poll', body, PEER_ANSWER.list);
      if (!Array.isArray(items)) throw new Error('no list');
      const blobs = items
        .filter(isFields)
        .filter(({ msgId }) => isMsgId(msgId))
        .map(({ msgId, size, at }) => ({ msgId: asText(msgId), size: finite(size), at: finite(at) }));
      return [...new Map(blobs.map((blob) => [blob.msgId, blob])).values()];
    },
    async get(endpoint: string, msgId: string): Promise<Uint8Array> {
      const request = { endpoint, path: `/dd/get/${msgId}`, timeoutMs: BLOB_MS, maxBytes: PEER_ANSWER.blob };
      const { status, body } = await peers.ask(request);
      if (!isSuccess(status)) throw new Error(`status ${status}`);
      return body;
    },
    async ack(endpoint: string, ack: { msgId: string; pub: string; sig: string }) {
      await post(endpoint, '/dd/ack', ack).catch(() => {
        // The node did not get the confirmation. It lists the blob again at the next poll, and is then told again.
      });
    },
    /** The recipients' confirmations that the node has for these packets, unchecked. */
    async acked(
      endpoint: string,
      msgIds: readonly string[],
    ): Promise<Map<string, { pub: string; sig: string }>> {
      const { ackRecs } = await post(endpoint, '/dd/have', { msgIds }, PEER_ANSWER.list);
      const claims = Object.entries(fieldsOf(ackRecs)).map(([msgId, claim]) => {
        const { pub, sig } = fieldsOf(claim);
        return [msgId, { pub: asText(pub), sig: asText(sig) }] as const;
      });
      return new Map(claims);
    },
  };
}

/**
 * All functions but `ack` and `announce` throw when the node gives no usable answer. It may have taken a packet all the
 * same.
 */
export type NodeApi = ReturnType<typeof createNodeApi>;
