/** The request frame: what every route sees of its request. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import {
  AppError,
  errorMessage,
  type HeldBytes,
  type HeldPart,
  parseOutsideJson,
  readBody,
} from '@tarvesk/platform';
import { type Fields, fieldsOf } from '@tarvesk/wire';
import { assertLoginAlive } from '../accounts/index.ts';
import type { Services } from '../services.ts';
import type { RouteRequest } from './route.ts';

const JSON_LIMIT = 25 * 1024 * 1024;
const TOO_LARGE = 'Слишком большой запрос';
/** Smaller bodies are not worth counting. */
const NOTABLE_BYTES = 64 * 1024;
const RAW_LIMIT = 16 * 1024 * 1024;
const BEARER = 'Bearer ';
type Needs = Pick<Services, 'store' | 'rules'> & { readonly inFlight: HeldBytes };

/** One object a request; the federation gate hands over the body that it has already read. */
export class Frame implements RouteRequest {
  userId = '';
  fedOrigin: string | null = null;
  /** Tells the federation gate how the request ended. */
  ended: ((isFailure: boolean) => void) | undefined;
  readonly req: IncomingMessage;
  readonly res: ServerResponse;
  readonly url: URL;
  readonly path: string;
  readonly token: string;
  readonly #needs: Needs;
  #held: HeldPart | undefined;
  #body: Fields | undefined;
  #user: string | null | undefined;

  constructor(req: IncomingMessage, res: ServerResponse, needs: Needs) {
    this.req = req;
    this.res = res;
    this.#needs = needs;
    const url = URL.parse(req.url ?? '/', `http://${needs.rules.domain}`);
    if (!url) throw new AppError('Неверный адрес запроса', { status: 400 });
    this.url = url;
    this.path = this.url.pathname;
    const authorization = req.headers.authorization;
    this.token = authorization?.startsWith(BEARER) ? authorization.slice(BEARER.length) : '';
  }

  get query(): URLSearchParams {
    return this.url.searchParams;
  }

  get reqDomain(): string {
    const asked = (this.req.headers.host ?? '').split(':')[0]?.toLowerCase() ?? '';
    return this.#needs.rules.isOurDomain(asked) ? asked : this.#needs.rules.domain;
  }

  /** The parsed value as it is, for the gate: it tells a list from an object. Any failure is a plain error. */
  readonly readJson = async (): Promise<unknown> => {
    try {
      const bytes = await readBody(this.req, JSON_LIMIT, TOO_LARGE, this.holds);
      return bytes.length === 0 ? {} : parseOutsideJson(bytes, TOO_LARGE);
    } catch (error) {
      throw new Error(errorMessage(error), { cause: error });
    }
  };

  /** What arrived after its login had ended: from a revoked device, or in the name of an account that is gone. */
  #assertInTime(): void {
    if (this.userId) assertLoginAlive(this.#needs, this.token);
  }

  readonly body = async (): Promise<Fields> => {
    if (this.#body) return this.#body;
    const body = fieldsOf(await this.readJson());
    this.#assertInTime();
    return body;
  };

  keepBody(body: Fields): void {
    this.#body = body;
  }

  readonly rawBody = async (limit = RAW_LIMIT): Promise<Buffer> => {
    const body = await readBody(this.req, limit, 'Слишком большой фрагмент', this.holds);
    this.#assertInTime();
    return body;
  };

  /** Until it is answered, a request counts with what it brought; afterwards with what the caller has not read. */
  readonly holds = (bytes: number): void => {
    if (bytes < NOTABLE_BYTES) return;
    if (!this.#held) {
      const caller = this.auth() ?? this.#needs.rules.clientIp(this.req);
      const held = this.#needs.inFlight.hold(caller, () => this.res.destroy());
      this.res.once('close', held.end);
      this.#held = held;
    }
    this.#held.set(bytes);
  };

  readonly auth = (): string | null => {
    this.#user ??= (this.token && this.#needs.store.getToken(this.token)?.userId) || null;
    return this.#user;
  };

  /** A value that is no number counts as 0, like an absent one. */
  readonly sinceParam = (): number => Number(this.query.get('since')) || 0;
}
