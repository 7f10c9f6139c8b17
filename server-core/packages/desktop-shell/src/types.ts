/** What the desktop programs use of the system's windows: one adapter that ships stands behind it, and one for tests. */

export interface WindowOptions {
  readonly title: string;
  /** The local page, and the script that gives it its bridge. */
  readonly page: string;
  readonly preload?: string;
  readonly width: number;
  readonly height: number;
  readonly minWidth?: number;
  readonly minHeight?: number;
  readonly icon?: string | null;
  /** Seen before the page is. */
  readonly background?: string;
  /** The page draws its own title bar; the system lays the window's buttons over it in these colours. */
  readonly ownTitleBar?: { readonly color: string; readonly symbolColor: string; readonly height: number };
  /** False: it stays hidden until `show`. */
  readonly show?: boolean;
}

export interface ShellWindow {
  show(): void;
  hide(): void;
  minimize(): void;
  isDestroyed(): boolean;
  /** Tells the page something. */
  send(notice: string, data: unknown): void;
  /** Asked each time somebody closes the window. */
  onCloseRequest(decide: () => 'close' | 'hide' | 'minimize'): void;
  onLoaded(done: () => void): void;
}

export type MenuItem =
  | { readonly separator: true }
  | {
      readonly label: string;
      readonly enabled?: boolean;
      readonly checked?: boolean;
      readonly onClick?: () => void;
    };

export interface ShellTray {
  setMenu(items: readonly MenuItem[]): void;
  onClick(clicked: () => void): void;
}

export interface TrayImage {
  readonly file: string;
  /** Shown so many points wide and high; as it is without it. */
  readonly size?: number;
}

export interface DesktopShell {
  readonly platform: NodeJS.Platform;
  readonly appVersion: string;
  readonly userDataDir: string;
  /** The system started the program at login, and nobody has asked to see it yet. */
  readonly startedHidden: boolean;

  /** False when another instance runs; that one hears of this start. */
  singleInstance(onSecond: () => void): boolean;
  whenReady(): Promise<void>;
  useDarkTheme(): void;
  setDockIcon(file: string): void;
  /** Whether the program starts at login, hidden where the system can do that. */
  setLoginItem(on: boolean): void;

  openWindow(options: WindowOptions): ShellWindow;
  /** Null where the system has no tray. */
  createTray(image: TrayImage | null, tip: string): ShellTray | null;
  /** Null for a file that is missing or no image. */
  imageSize(file: string): { width: number; height: number } | null;

  /** Answers what the page asks. */
  handle(operation: string, answer: (argument: unknown) => unknown): void;
  /** With the program that the system keeps for it. */
  openPath(path: string): Promise<void>;
  openExternal(url: string): Promise<void>;

  onActivate(activated: () => void): void;
  /** The process ends once the work of every listener is done; its windows are closed by then. */
  onBeforeQuit(quitting: () => unknown): void;
  onAllWindowsClosed(closed: () => void): void;
  /** The ordinary way, which windows and listeners take part in. */
  quit(): void;
  /** At once. */
  exit(code: number): void;
  /** Starts the program again once this process has ended; `execPath` when another file takes its place. */
  relaunch(execPath?: string): void;
}
