/** What went wrong in a run: after three failures the fleet is likely down, and the rest waits for the next run. */
import { AppError, errorMessage } from '@tarvesk/basics';

const MAX_FAILURES = 3;
const MAX_REMEMBERED = 10_000;

export class Failures {
  readonly #log: (line: string) => void;
  /** Files that could not be moved: tried last, so that they don't stand in the way of all others for ever. */
  readonly #files = new Set<string>();
  count = 0;
  /** In all runs. */
  total = 0;
  lastError: string | null = null;
  /** Whether this run has logged a failure. */
  isNews = false;
  #sinceStart = 0;
  /** What the log says already: without storage nodes every file fails in the same way, run after run. */
  #said = '';

  constructor(log: (line: string) => void) {
    this.#log = log;
  }

  begin(): void {
    this.count = 0;
    this.#sinceStart = 0;
    this.lastError = null;
    this.isNews = false;
  }

  get isEnough(): boolean {
    return this.#sinceStart >= MAX_FAILURES;
  }

  /** `text` is what the log says before the reason. */
  note(text: string, reason: string, error: unknown, { files = [], isMove = true }: NoteOptions = {}): void {
    for (const id of files) if (this.#files.size < MAX_REMEMBERED) this.#files.add(id);
    // A local file that can't be read says nothing about the fleet.
    if (!(error instanceof AppError && error.code === 'NO_LOCAL_FILE')) this.#sinceStart++;
    this.count++;
    if (isMove) this.total++;
    this.lastError = reason + errorMessage(error);
    if (errorMessage(error) === this.#said) return;
    this.#said = errorMessage(error);
    this.isNews = true;
    this.#log(`${text}: ${this.lastError}`);
  }

  succeeded(id: string): void {
    this.#files.delete(id);
    this.#said = '';
  }

  /** Those that failed before come last. */
  inOrder<T extends { id: string }>(files: readonly T[]): T[] {
    return [
      ...files.filter(({ id }) => !this.#files.has(id)),
      ...files.filter(({ id }) => this.#files.has(id)),
    ];
  }
}

interface NoteOptions {
  files?: readonly string[];
  /** False where no file was being moved. */
  isMove?: boolean;
}
