/**
 * Counts failures while media files move to the distributed drive. After three in one run the storage nodes are likely
 * down, and the other files wait for the next run.
 */
import { AppError, errorMessage } from '@tarvesk/basics';

const MAX_FAILURES = 3;
const MAX_REMEMBERED = 10_000;

export class Failures {
  readonly #log: (line: string) => void;
  /** Files that could not be moved. They are tried last, so that they don't hold up all others for ever. */
  readonly #files = new Set<string>();
  count = 0;
  /** How many moves have failed since the server started. */
  total = 0;
  lastError: string | null = null;
  /** Whether this run has logged a failure. */
  isNews = false;
  #sinceStart = 0;
  /**
   * The last error in the log. It is not logged twice in a row: without storage nodes every file fails for the same
   * reason.
   */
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

  /** Counts a failure and logs its reason, with `text` before it if there is one. */
  note(
    text: string | undefined,
    reason: string,
    error: unknown,
    { files = [], isMove = true }: NoteOptions = {},
  ): void {
    for (const id of files) if (this.#files.size < MAX_REMEMBERED) this.#files.add(id);
    // A local file that can't be read is no sign that the storage nodes are down.
    if (!(error instanceof AppError && error.code === 'NO_LOCAL_FILE')) this.#sinceStart++;
    this.count++;
    if (isMove) this.total++;
    this.lastError = reason + errorMessage(error);
    if (errorMessage(error) === this.#said) return;
    this.#said = errorMessage(error);
    this.isNews = true;
    this.#log(text ? `${text}: ${this.lastError}` : this.lastError);
  }

  succeeded(id: string): void {
    this.#files.delete(id);
    this.#said = '';
  }

  /** Sorts files so that those that could not be moved before come last. */
  inOrder<T extends { id: string }>(files: readonly T[]): T[] {
    return [
      ...files.filter(({ id }) => !this.#files.has(id)),
      ...files.filter(({ id }) => this.#files.has(id)),
    ];
  }
}

interface NoteOptions {
  files?: readonly string[];
  /** False when something else than the move of a file has failed. */
  isMove?: boolean;
}
