/** What the desktop application gives its updater; its shell has most of it. */
export interface DesktopHost {
  readonly platform: string;
  readonly appVersion: string;
  readonly userDataDir: string;
  openPath(path: string): Promise<void>;
  relaunch(execPath?: string): void;
  exit(code: number): void;
  /** The ordinary way out, which also ends the homeserver. */
  quit(): void;
  /** Ends the homeserver before an exit that doesn't take the ordinary way. */
  stopServer(): Promise<unknown>;
}
