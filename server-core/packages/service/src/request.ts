/** What a route sees of its request. A program that knows more of its callers makes a subclass. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { AppError, type Fields, fieldsOf, type HeldPart, MIB, type Owner, within } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { holdMemory, NOTABLE_BYTES } from '@tarvesk/basics/memory';
import { parseOutsideJson, readBody } from '@tarvesk/platform';
import { HEAVY_BYTES, type HeavyBodies } from './heavy-bodies.ts';
import { roadOf } from './packet.ts';
import type { Route } from './route.ts';
import { turnOf, turnOfAddress } from './shared-loop.ts';

const JSON_LIMIT = 1024 * 1024;
/** A JSON body takes up to four times its size in memory: in pieces, as a whole, as text and as parsed values. */
const JSON_TIMES = 4;
const RAW_LIMIT = 16 * 1024 * 1024;
/** From this size on a body needs a turn even on a route with `isShort`, since checking its signature takes longer. */
const SHORT_BYTES = 8 * 1024;
/** A raw body takes up to twice its size in memory: in pieces and as a whole. */
const RAW_TIMES = 2;
/**
 * How long an arriving body may keep a megabyte of memory reserved. The more it reserves, the shorter the time. After
 * that it is read on without a reserve.
 */
const ROOM_MS = 120_000;
/** How many bytes of an arriving body must come in each period. A slower body loses its reserved memory. */
const LOOK = { everyMs: 2000, bytes: 32 * 1024 };
const TOO_LARGE = 'Слишком большой запрос';

const NOTHING_TO_PROVE = () => {};

/** A request as the handler gets it. */
export interface Arrival {
  readonly req: IncomingMessage;
  readonly res: ServerResponse;
  readonly clientIp: (request: IncomingMessage) => string;
  readonly heavyBodies: HeavyBodies;
}

/** The functions are bound, so that a route can take them apart: `({ body, query }) => …`. */
export class ServiceRequest {
  readonly req: IncomingMessage;
  readonly res: ServerResponse;
  readonly url: URL;
  readonly path: string;
  /** The part of the path for which the route has "*", as the caller sent it: neither decoded nor checked. */
  rest = '';
  /** The route that answers. Turns are counted by its path, since a caller could invent any number of paths. */
  route: Pick<Route<never>, 'path' | 'isShort'> = { path: '' };
  readonly #arrival: Arrival;
  #held: HeldPart | undefined;
  #body: Fields | undefined;
  /** To be called once the caller is known or the request was useful. Then large bodies from that network wait less. */
  proved: () => void = NOTHING_TO_PROVE;

  constructor(arrival: Arrival) {
    this.req = arrival.req;
    this.res = arrival.res;
    this.#arrival = arrival;
    const url = URL.parse(arrival.req.url ?? '/', 'http://localhost');
    if (!url) throw new AppError('Неверный адрес запроса', { status: 400 });
    this.url = url;
    this.path = url.pathname;
  }

  get query(): URLSearchParams {
    return this.url.searchParams;
  }

  /** The caller's IP address, also behind proxies that the program trusts. */
  get address(): string {
    return this.#arrival.clientIp(this.req);
  }

  /** Whether the caller has proved who he is. */
  get isKnown(): boolean {
    return false;
  }

  /** The user whose login came with the request, where the program has users. */
  readonly auth = (): string | null => null;

  /** The user or network whose share of memory, connections and time the request uses. */
  owner(): Owner {
    const userId = this.auth();
    return userId ? [userId] : networkOf(this.address);
  }

  /** Resolves when the event loop has time for the caller. A route waits for it before each piece of a long answer. */
  readonly turn = (): Promise<void> => {
    const userId = this.auth();
    return userId ? turnOf([userId]) : turnOfAddress(this.address, this.route.path);
  };

  /** Waits for the first turn, and throws if the caller has left: else his next request would wait behind this one. */
  readonly firstTurn = async (): Promise<void> => {
    await this.turn();
    if (this.res.closed) throw new AppError('Запрос оборван', { status: 400 });
  };

  /** Throws when the caller has lost his access while his body arrived, which may take minutes. */
  protected assertInTime(): void {}

  /**
   * The body's JSON value; an empty body reads as an empty object. Throws with status 413 or 400 when the body is too
   * large, is not JSON, or has more than `maxParts` lists, objects, names and items.
   */
  async readJson(limit = JSON_LIMIT, maxParts?: number): Promise<unknown> {
    let bytes = await readBody(this.req, limit, TOO_LARGE, (length) => this.holds(JSON_TIMES * length));
    const parse = (most = maxParts) => parseOutsideJson(bytes, TOO_LARGE, most);
    const [isEmpty, isHeavy] = [bytes.length === 0, bytes.length >= HEAVY_BYTES];
    const hasTurn = bytes.length >= SHORT_BYTES || !this.route.isShort;
    // When the caller leaves before his turn, the memory of his body is free at once.
    if (hasTurn)
      this.res.once('close', () => {
        bytes = Buffer.alloc(0);
      });
    try {
      // Packets from mailboxes and frames needn't wait in line here, since they come one after the other anyway.
      if (!isHeavy || this.isKnown || roadOf(this.req) !== null) {
        if (hasTurn) await this.firstTurn();
        return isEmpty ? {} : parse();
      }
      const { value, proved } = await this.#arrival.heavyBodies.read(this.address, (most) =>
        parse(maxParts ?? most),
      );
      this.proved = proved;
      return value;
    } catch (error) {
      throw error instanceof AppError ? error : new AppError('Неверный JSON', { status: 400, cause: error });
    }
  }

  /** The fields of the JSON body; none when it is not an object. */
  readonly body = async (limit?: number): Promise<Fields> => {
    if (this.#body) return this.#body;
    const body = fieldsOf(await this.readJson(limit));
    this.assertInTime();
    return body;
  };

  /** Keeps a body that had to be read before the route, to check who is calling. */
  keepBody(body: Fields): void {
    this.#body = body;
  }

  readonly rawBody = async (limit = RAW_LIMIT): Promise<Buffer> => {
    const body = await readBody(this.req, limit, 'Слишком большой фрагмент', this.holds);
    this.assertInTime();
    return body;
  };

  /** Reads a chunk of the drive once memory has room for it. Many chunks come at once, and their senders wait. */
  readonly bodyInTurn = (limit: number): Promise<Buffer> => {
    const bytes = Math.min(limit, Number(this.req.headers['content-length'] ?? limit));
    // The sender of a short body gives up sooner. So a body waits only for others of its length, and a short one never.
    if (bytes < HEAVY_BYTES) return this.rawBody(limit);
    const places = Math.round((RAW_TIMES * bytes) / MIB) || 1;
    return new Promise((resolve) => {
      const takeIn = (): Promise<void> => {
        resolve(this.rawBody(limit));
        return this.#useRoom(ROOM_MS / places);
      };
      void this.#arrival.heavyBodies.inRoom([`${places}`, ...this.owner()], takeIn, places);
    });
  };

  /** Keeps the body's room in memory until the request is answered. A sender who stops or is too slow loses it. */
  async #useRoom(mostMs: number): Promise<void> {
    const answered = new Promise<void>((done) => {
      if (this.res.closed) done();
      else this.res.once('close', done);
    });
    let got = 0;
    for (let ms = 0; ms < mostMs; ms += LOOK.everyMs) {
      await within(LOOK.everyMs, answered);
      const now = this.#held?.weight ?? 0;
      if (now < got + LOOK.bytes) break;
      got = now;
    }
    if (this.req.complete) await answered;
  }

  /** Notes how many bytes the request holds in memory: first its body, then the part of the reply that waits unread. */
  readonly holds = (bytes: number): void => {
    if (!this.#held) {
      if (bytes < NOTABLE_BYTES) return;
      // Packets from mailboxes and frames don't count as a stranger's, since they have limits of their own.
      const isKnown = this.isKnown || roadOf(this.req) !== null;
      const held = holdMemory(isKnown ? 'users' : 'strangers', this.owner(), () => this.res.destroy());
      this.res.once('close', () => held.end());
      this.#held = held;
    }
    this.#held.set(bytes);
  };
}
