/** Finds the first addresses of the network, and keeps the newest that were ever found. */
import { type BootstrapBundle, verifyBootstrapBundle } from './bootstrap-bundle.ts';
import type { BootstrapChannel } from './bootstrap-channels.ts';

/** Keeps the newest bundle for the program's next start. When its functions throw, the program goes on without it. */
export interface BootstrapCache {
  read(): string | undefined;
  write(text: string): void;
}

export interface BootstrapOptions {
  maintainerPubHex: string;
  channels?: readonly BootstrapChannel[];
  cache?: BootstrapCache;
  log?: (line: string) => void;
}

export class Bootstrap {
  readonly channels: readonly BootstrapChannel[];
  readonly #maintainer: string;
  readonly #cache: BootstrapCache | undefined;
  readonly #log: (line: string) => void;
  #bundle: BootstrapBundle | undefined;

  constructor({ maintainerPubHex, channels = [], cache, log = () => {} }: BootstrapOptions) {
    this.channels = channels;
    this.#maintainer = maintainerPubHex;
    this.#cache = cache;
    this.#log = log;
    this.#bundle = this.#cached();
  }

  get seeds(): string[] {
    return [...(this.#bundle?.seeds ?? [])];
  }

  /** Asks all channels at once and returns the addresses of the newest bundle known then. Never throws. */
  async resolve(now = Date.now()): Promise<string[]> {
    const answers = await Promise.allSettled(this.channels.map((channel) => channel()));
    // The bundle is read only now. While the answers came, another call may have found a newer one.
    const before = this.#bundle;
    for (const answer of answers) {
      const found = answer.status === 'fulfilled' ? answer.value : undefined;
      if (!verifyBootstrapBundle(found, this.#maintainer, now)) continue;
      if (!this.#bundle || found.epoch > this.#bundle.epoch) this.#bundle = found;
    }
    if (this.#bundle && this.#bundle !== before) this.#accepted(this.#bundle);
    return this.seeds;
  }

  #cached(): BootstrapBundle | undefined {
    try {
      const bundle: unknown = JSON.parse(this.#cache?.read() ?? 'null');
      return verifyBootstrapBundle(bundle, this.#maintainer) ? bundle : undefined;
    } catch {
      return undefined;
    }
  }

  #accepted(bundle: BootstrapBundle): void {
    try {
      this.#cache?.write(JSON.stringify(bundle));
    } catch {
      // The bundle can't be saved. It counts until the process ends, and the next start asks all sources again.
    }
    this.#log(`[bootstrap] принят бандл epoch=${bundle.epoch}, сидов=${bundle.seeds.length}`);
  }
}
