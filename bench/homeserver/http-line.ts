/** An HTTP connection that takes little of the load's time: one request at a time, and replies whose body isn't read. */
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';

export class HttpLine {
  readonly #socket: Socket;
  readonly #head: string;
  #waiting: { done(): void; fail(error: Error): void } | undefined;
  #reply = '';

  private constructor(socket: Socket, token: string) {
    this.#socket = socket;
    this.#head = `HTTP/1.1\r\nHost: bench.test\r\nAuthorization: Bearer ${token}\r\nContent-Length: `;
    socket.setNoDelay().setEncoding('latin1');
    socket.on('data', (text: string) => this.#take(text));
    socket.on('error', (error) => this.#waiting?.fail(error));
    socket.on('close', () => this.#waiting?.fail(new Error('connection closed')));
  }

  static async open(port: number, token: string): Promise<HttpLine> {
    const socket = connect(port, '127.0.0.1');
    await once(socket, 'connect');
    return new HttpLine(socket, token);
  }

  #take(text: string): void {
    this.#reply += text;
    const bodyAt = this.#reply.indexOf('\r\n\r\n') + 4;
    const length = /content-length: (\d+)/i.exec(this.#reply)?.[1];
    if (bodyAt < 4 || this.#reply.length < bodyAt + Number(length)) return;
    const reply = this.#reply;
    this.#reply = '';
    if (reply.startsWith('HTTP/1.1 200')) this.#waiting?.done();
    else this.#waiting?.fail(new Error(reply));
  }

  /** Posts a text that has only ASCII letters: its length is sent as the number of bytes. */
  post(path: string, body: string): Promise<void> {
    return new Promise((done, fail) => {
      this.#waiting = { done, fail };
      this.#socket.write(`POST ${path} ${this.#head}${body.length}\r\n\r\n${body}`);
    });
  }

  close(): void {
    this.#waiting = undefined;
    this.#socket.destroy();
  }
}
