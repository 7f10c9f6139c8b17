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
/** It is there in pieces, as a whole, as text and as what that says. */
const JSON_TIMES = 4;
const RAW_LIMIT = 16 * 1024 * 1024;
/** On a short route: a longer body may have thousands of names, and each is sorted to check who has signed it. */
const SHORT_BYTES = 8 * 1024;
/** It is there in pieces and as a whole. */
const RAW_TIMES = 2;
/** How long one place is kept for a body that still comes, and what that must gain meanwhile. Without it the body is read on. */
const ROOM_MS = 120_000;
const LOOK = { everyMs: 2000, bytes: 32 * 1024 };
const TOO_LARGE = 'Слишком большой запрос';

const NOTHING_TO_PROVE = () => {};

/** What the handler gives to a new request. */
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
  /** What follows the beginning that a route with "*" names, as it was sent: not decoded, and not to be trusted. */
  rest = '';
  /** Not the path that was sent: a caller could make as many of those as he likes. */
  route: Pick<Route<never>, 'path' | 'isShort'> = { path: '' };
  readonly #arrival: Arrival;
  #held: HeldPart | undefined;
  #body: Fields | undefined;
  /** To be called once the caller is known, or his request was of use. */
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

  /** Where the caller is, seen through the proxies that the program trusts. */
  get address(): string {
    return this.#arrival.clientIp(this.req);
  }

  /** Whether the caller has proved who he is. */
  get isKnown(): boolean {
    return false;
  }

  /** The user whose login came with the request, where the program has users. */
  readonly auth = (): string | null => null;

  /** Who pays for what the request takes: memory, its connection, the time of the event loop. */
  owner(): Owner {
    const userId = this.auth();
    return userId ? [userId] : networkOf(this.address);
  }

  /** Resolves when the event loop has time for the caller: to be asked before each piece of a long answer. */
  readonly turn = (): Promise<void> => {
    const userId = this.auth();
    return userId ? turnOf([userId]) : turnOfAddress(this.address, this.route.path);
  };

  /** The same before anything is done. Whoever leaves and asks again would otherwise fill his line with answers for nobody. */
  readonly firstTurn = async (): Promise<void> => {
    await this.turn();
    if (this.res.closed) throw new AppError('Запрос оборван', { status: 400 });
  };

  /** Called after a body has arrived, which may take minutes: throws when the caller may no longer call. */
  protected assertInTime(): void {}

  /**
   * The body's JSON value as it is; an empty body reads as an empty object. Status 413 or 400 when it can't be taken, also
   * with more than `maxParts` lists, objects, names and items.
   */
  async readJson(limit = JSON_LIMIT, maxParts?: number): Promise<unknown> {
    let bytes = await readBody(this.req, limit, TOO_LARGE, (length) => this.holds(JSON_TIMES * length));
    const parse = (most = maxParts) => parseOutsideJson(bytes, TOO_LARGE, most);
    const [isEmpty, isHeavy] = [bytes.length === 0, bytes.length >= HEAVY_BYTES];
    const hasTurn = bytes.length >= SHORT_BYTES || !this.route.isShort;
    // Whoever leaves before his turn no longer counts for what he holds: nothing of it is done.
    if (hasTurn)
      this.res.once('close', () => {
        bytes = Buffer.alloc(0);
      });
    try {
      // Packets come one after the other, and all from one place.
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

  /** The JSON body; a value that is no object reads as one without fields. */
  readonly body = async (limit?: number): Promise<Fields> => {
    if (this.#body) return this.#body;
    const body = fieldsOf(await this.readJson(limit));
    this.assertInTime();
    return body;
  };

  /** For whoever had to read the body before the route. */
  keepBody(body: Fields): void {
    this.#body = body;
  }

  readonly rawBody = async (limit = RAW_LIMIT): Promise<Buffer> => {
    const body = await readBody(this.req, limit, 'Слишком большой фрагмент', this.holds);
    this.assertInTime();
    return body;
  };

  /** For chunks, which many bring at once: each waits with its sender for room in memory, and has that until it is answered. */
  readonly bodyInTurn = (limit: number): Promise<Buffer> => {
    const bytes = Math.min(limit, Number(this.req.headers['content-length'] ?? limit));
    // The shorter a body, the sooner its sender gives up: so it waits for others of its length only, or for none.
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

  /** Whoever stops, or sends slowly on purpose, keeps no room from others. */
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

  /** Until it is answered, a request counts with what it brought; afterwards with what the caller has not read. */
  readonly holds = (bytes: number): void => {
    if (!this.#held) {
      if (bytes < NOTABLE_BYTES) return;
      // Whoever brings packets has bounds of his own.
      const isKnown = this.isKnown || roadOf(this.req) !== null;
      const held = holdMemory(isKnown ? 'users' : 'strangers', this.owner(), () => this.res.destroy());
      this.res.once('close', () => held.end());
      this.#held = held;
    }
    this.#held.set(bytes);
  };
}
