/** A shell without a screen, for tests. It remembers what a program does with it, and does what a user would. */
import type { DesktopShell, MenuItem, ShellWindow, TrayImage, WindowOptions } from '../src/types.ts';

export interface RecordedOptions
  extends Partial<Pick<DesktopShell, 'platform' | 'appVersion' | 'startedHidden'>> {
  readonly userDataDir: string;
  /** False when another instance of the program counts as running. */
  readonly first?: boolean;
  readonly hasTray?: boolean;
  /** Called when the program ends. */
  readonly onExit?: (code: number) => void;
}

export interface RecordedWindow extends ShellWindow {
  readonly options: WindowOptions;
  readonly state: 'shown' | 'hidden' | 'minimized' | 'destroyed';
  readonly sent: readonly (readonly [notice: string, data: unknown])[];
  /** Closes the window, as its button does. */
  close(): void;
  load(): void;
}

type Listeners = (() => unknown)[];
const callAll = (listeners: Listeners): unknown[] => listeners.map((listener) => listener());

export function recordedWindow(options: WindowOptions, closed: () => void): RecordedWindow {
  const loaded: Listeners = [];
  const sent: [string, unknown][] = [];
  let state: RecordedWindow['state'] = options.show === false ? 'hidden' : 'shown';
  let decide: () => 'close' | 'hide' | 'minimize' = () => 'close';
  const become = (next: typeof state) => () => {
    state = next;
  };
  return {
    options,
    sent,
    get state() {
      return state;
    },
    show: become('shown'),
    hide: become('hidden'),
    minimize: become('minimized'),
    isDestroyed: () => state === 'destroyed',
    send: (notice, data) => void sent.push([notice, data]),
    onCloseRequest(asked) {
      decide = asked;
    },
    onLoaded: (done) => void loaded.push(done),
    load: () => void callAll(loaded),
    close() {
      const decision = decide();
      if (decision !== 'close') return become(decision === 'hide' ? 'hidden' : 'minimized')();
      state = 'destroyed';
      closed();
    },
  };
}

export function createRecordedShell(options: RecordedOptions) {
  const { userDataDir, first = true, hasTray = true, onExit } = options;
  const windows: RecordedWindow[] = [];
  const opened: string[] = [];
  const ends: Listeners = [];
  const listeners = { second: [] as Listeners, activated: [] as Listeners, allClosed: [] as Listeners };
  const answers = new Map<string, (argument: unknown) => unknown>();
  const tray = { image: null as TrayImage | null, menu: [] as readonly MenuItem[], clicked: () => {} };
  let loginItem = false;
  let quit: Promise<void> | undefined;

  const closed = () => {
    if (windows.every((window) => window.isDestroyed())) callAll(listeners.allClosed);
  };

  const shell: DesktopShell = {
    platform: options.platform ?? 'linux',
    appVersion: options.appVersion ?? '1.0.0',
    userDataDir,
    startedHidden: options.startedHidden ?? false,
    singleInstance(onSecond) {
      listeners.second.push(onSecond);
      return first;
    },
    whenReady: async () => {},
    useDarkTheme() {},
    setDockIcon() {},
    setLoginItem(on) {
      loginItem = on;
    },
    openWindow(window) {
      const opened = recordedWindow(window, closed);
      windows.push(opened);
      return opened;
    },
    createTray(image) {
      if (!hasTray) return null;
      tray.image = image;
      return {
        setMenu(items) {
          tray.menu = items;
        },
        onClick(clicked) {
          tray.clicked = clicked;
        },
      };
    },
    imageSize: () => ({ width: 32, height: 32 }),
    handle: (operation, answer) => void answers.set(operation, answer),
    openPath: async (path) => void opened.push(path),
    openExternal: async (url) => void opened.push(url),
    onActivate: (activated) => void listeners.activated.push(activated),
    onBeforeQuit: (quitting) => void ends.push(quitting),
    onAllWindowsClosed: (done) => void listeners.allClosed.push(done),
    quit() {
      quit ??= Promise.allSettled(callAll(ends)).then(() => onExit?.(0));
      for (const window of windows) if (!window.isDestroyed()) window.close();
    },
    exit: (code) => onExit?.(code),
    relaunch: () => {},
  };

  return {
    shell,
    windows,
    opened,
    tray,
    listeners,
    startsAtLogin: () => loginItem,
    ask: async (operation: string, argument?: unknown) => answers.get(operation)?.(argument),
    /** Chooses the entry with this text in the tray's menu. */
    choose(label: string): void {
      const item = tray.menu.find((candidate) => 'label' in candidate && candidate.label === label);
      if (!item || !('label' in item)) throw new Error(`the tray has no ${label}`);
      item.onClick?.();
    },
    /** Ends the program. Resolves when it has ended. */
    quit(): Promise<void> {
      shell.quit();
      return quit ?? Promise.resolve();
    },
  };
}

export type RecordedShell = ReturnType<typeof createRecordedShell>;
