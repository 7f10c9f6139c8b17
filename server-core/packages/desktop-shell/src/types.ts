/**
 * What desktop programs use of the system's windows, tray and bridge. Released programs have one implementation, and
 * tests have others.
 */

export interface WindowOptions {
  readonly title: string;
  /** `page` is a local file. The script `preload` gives the page its bridge to the program. */
  readonly page: string;
  readonly preload?: string;
  readonly width: number;
  readonly height: number;
  readonly minWidth?: number;
  readonly minHeight?: number;
  readonly icon?: string | null;
  /** The colour of the window until its page is shown. */
  readonly background?: string;
  /** The page draws its own title bar. The system lays the window's buttons over it, in these colours. */
  readonly ownTitleBar?: { readonly color: string; readonly symbolColor: string; readonly height: number };
  /** False keeps the window hidden until `show` is called. */
  readonly show?: boolean;
}

export interface ShellWindow {
  show(): void;
  hide(): void;
  minimize(): void;
  isDestroyed(): boolean;
  /** Sends a notice to the page. */
  send(notice: string, data: unknown): void;
  /** `decide` is called each time somebody closes the window, and says what happens to it. */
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
  /** The picture's width and height in points. Without a size the picture is shown as it is. */
  readonly size?: number;
}

export interface DesktopShell {
  readonly platform: NodeJS.Platform;
  readonly appVersion: string;
  readonly userDataDir: string;
  /** Whether the system started the program at login, so that it begins without an open window. */
  readonly startedHidden: boolean;

  /** Whether this is the program's only instance. If not, `onSecond` is called in the instance that runs already. */
  singleInstance(onSecond: () => void): boolean;
  whenReady(): Promise<void>;
  useDarkTheme(): void;
  setDockIcon(file: string): void;
  /** Sets whether the program starts at login. Where the system can do that, it starts hidden. */
  setLoginItem(on: boolean): void;

  openWindow(options: WindowOptions): ShellWindow;
  /** Makes a tray icon. Null where the system has no tray. */
  createTray(image: TrayImage | null, tip: string): ShellTray | null;
  /** The size of an image. Null when the file is missing or is no image. */
  imageSize(file: string): { width: number; height: number } | null;

  /** `answer` gets the page's requests for this operation, and returns the reply. */
  handle(operation: string, answer: (argument: unknown) => unknown): void;
  /** Opens a file or folder with the program that the system keeps for it. */
  openPath(path: string): Promise<void>;
  openExternal(url: string): Promise<void>;

  onActivate(activated: () => void): void;
  /**
   * Adds work for the end of the program. The process ends once all such work is done, after its windows are closed.
   */
  onBeforeQuit(quitting: () => unknown): void;
  onAllWindowsClosed(closed: () => void): void;
  /** Ends the program: closes its windows and waits for the listeners of `onBeforeQuit`. */
  quit(): void;
  /** Ends the program at once, without waiting for anything. */
  exit(code: number): void;
  /** Starts the program again once this process has ended. With `execPath`, that file is started instead. */
  relaunch(execPath?: string): void;
}
