/** Requests to the storage nodes. Strangers run them, so answers are bounded; and a silent one is asked last. */
import { AppError, BoundedMap, DAY_MS } from '@tarvesk/basics';
import {
  createPeerClient,
  type HttpClient,
  type HttpReply,
  isSuccess,
  type PeerRequest,
  parseOutsideJson,
} from '@tarvesk/platform';
import { type Fields, isFields } from '@tarvesk/wire';

const MAX_NODES = 5000;
const SILENT_MS = 300_000;
const ABSENT_MS = 60_000;
const JSON_BYTES = 512 * 1024;

export type NodeRequest = Omit<PeerRequest, 'endpoint' | 'maxBytes'> & {
  maxBytes?: number;
  /**
   * Whose request this server passes on. Only the node on this machine is told: it gives each network a share, and this
   * server all it wants. To others the address is nobody's business.
   */
  caller?: string | undefined;
};

export interface Speaker {
  readonly key: string;
  readonly isLocal: (owner: string) => boolean;
}

interface NodeRequestNeeds {
  http: Pick<HttpClient, 'request'>;
  /** The node on this machine. */
  localNode: string;
  /** Nobody has set it: most machines have no such node. */
  isLocalNodeGuessed: boolean;
  /** Addresses that the operator has set. */
  named: () => readonly string[];
  ownUrl: string;
  /** This server's signing key, and for whom it speaks. Only reading does without. */
  speaker?: Speaker | undefined;
  now: () => number;
}

export function createNodeRequests(needs: NodeRequestNeeds) {
  const { http, localNode, isLocalNodeGuessed, named, ownUrl, speaker, now } = needs;
  /** An answer doesn't end it: a node that hangs now and then would hold up every other chunk. */
  const silent = new BoundedMap<string, true>({ max: MAX_NODES, ttlMs: SILENT_MS, now });
  const heard = new BoundedMap<string, true>({ max: MAX_NODES, ttlMs: DAY_MS, now });
  const absent = new BoundedMap<string, true>({ max: 1, ttlMs: ABSENT_MS, now });
  // Apart, so that the node on this machine doesn't open the private network to addresses that strangers name.
  const here = createPeerClient({ http, named: () => [localNode] });
  const others = createPeerClient({ http, named, ownUrl });

  /** Chunks that come under a homeserver's key are its own: nodes let nobody else give them back. */
  function withKey(headers: NodeRequest['headers']): NodeRequest['headers'] {
    const owner = headers?.['x-drive-owner'];
    return owner && speaker?.isLocal(String(owner)) ? { ...headers, 'x-drive-key': speaker.key } : headers;
  }

  /** Gives the reply whatever its status. */
  async function ask(endpoint: string, { caller, ...request }: NodeRequest): Promise<HttpReply> {
    const client = endpoint === localNode ? here : others;
    const isPassedOn = caller && endpoint === localNode;
    const headers = { ...withKey(request.headers), ...(isPassedOn && { 'x-forwarded-for': caller }) };
    try {
      const reply = await client.ask({
        endpoint,
        maxBytes: JSON_BYTES,
        ...request,
        headers,
      });
      heard.set(endpoint, true);
      return reply;
    } catch (error) {
      const code = error instanceof AppError ? error.code : undefined;
      if (code === 'TIMEOUT') silent.set(endpoint, true);
      if (code === 'ECONNREFUSED' && endpoint === localNode && isLocalNodeGuessed) absent.set(endpoint, true);
      throw error;
    }
  }

  return {
    ask,
    /** Fails for anything but a success with a JSON object. */
    async askJson(endpoint: string, request: NodeRequest): Promise<Fields> {
      const { status, body } = await ask(endpoint, request);
      if (!isSuccess(status)) throw new AppError(String(status));
      const answer = parseOutsideJson(body, 'Слишком сложный ответ узла');
      if (!isFields(answer)) throw new AppError('ответ не JSON');
      return answer;
    },
    /** The same nodes: those that let a request time out stand last, and the built-in one only while there is such a node. */
    inOrder: (endpoints: readonly string[]): string[] =>
      endpoints
        .filter((endpoint) => !absent.has(endpoint))
        .sort((a, b) => Number(silent.has(a)) - Number(silent.has(b))),
    /** Whether the node has answered anything within a day: what it stores is not lost because it is silent now. */
    wasHeard: (endpoint: string): boolean => heard.has(endpoint),
  };
}

export type NodeRequests = ReturnType<typeof createNodeRequests>;
