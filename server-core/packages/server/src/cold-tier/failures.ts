/** Counts the failures of a run. After three the storage nodes are likely down, and the rest waits for the next run. */
import { AppError, errorMessage } from '@tarvesk/basics';

const MAX_FAILURES = 3;
const MAX_REMEMBERED = 10_000;

export class Failures {
  readonly #log: (line: string) => void;
  /** Files that could not be moved. They are tried last, so that they don't hold up all others for ever. */
  readonly #files = new Set<string>();
  count = 0;
  /** The failures of all runs. */
  total = 0;
  lastError: string | null = null;
  /** Whether this run has logged a failure. */
  isNews = false;
  #sinceStart = 0;
  /** The last reason in the log, which is not repeated: without storage nodes every file fails for the same reason. */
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

  /** Notes a failure. In the log `text` stands before the reason, if it says more. */
  note(
    text: string | undefined,
    reason: string,
    error: unknown,
    { files = [], isMove = true }: NoteOptions = {},
  ): void {
    for (const id of files) if (this.#files.size < MAX_REMEMBERED) this.#files.add(id);
    // A local file that can't be read says nothing about the storage nodes.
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

  /** Puts files that failed before at the end. */
  inOrder<T extends { id: string }>(files: readonly T[]): T[] {
    return [
      ...files.filter(({ id }) => !this.#files.has(id)),
      ...files.filter(({ id }) => this.#files.has(id)),
    ];
  }
}

interface NoteOptions {
  files?: readonly string[];
  /** False when no file was being moved. */
  isMove?: boolean;
}
