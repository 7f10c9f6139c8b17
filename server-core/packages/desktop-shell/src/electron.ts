/**
 * Windows, tray and bridge by Electron, as released programs use them. No other module of the main processes knows
 * Electron.
 */
import { pathToFileURL } from 'node:url';
import {
  app,
  BrowserWindow,
  type BrowserWindowConstructorOptions,
  ipcMain,
  Menu,
  nativeImage,
  nativeTheme,
  shell,
  Tray,
} from 'electron';
import { setLinuxLoginItem } from './linux-login-item.ts';
import type { DesktopShell, MenuItem, ShellTray, ShellWindow, TrayImage, WindowOptions } from './types.ts';

const HIDDEN = '--hidden';

export function createElectronShell(): DesktopShell {
  const { platform } = process;
  const ends: (() => unknown)[] = [];
  let ending: Promise<unknown> | undefined;

  app.on('before-quit', () => {
    ending ??= Promise.allSettled(ends.map((end) => end()));
  });
  // All windows are closed now. The process goes on until the listeners of `onBeforeQuit` have finished their work.
  app.on('will-quit', (event) => {
    event.preventDefault();
    // A user may start the program again from now on. Otherwise the ending process would count as running, and no
    // window would open.
    app.releaseSingleInstanceLock();
    void Promise.resolve(ending).finally(() => app.exit(0));
  });

  return {
    platform,
    appVersion: app.getVersion(),
    userDataDir: app.getPath('userData'),
    // On macOS, only a program that is ready learns whether it was started at login. So this is found out when somebody
    // asks.
    get startedHidden() {
      return process.argv.includes(HIDDEN) || app.getLoginItemSettings().wasOpenedAtLogin;
    },

    singleInstance(onSecond) {
      app.on('second-instance', onSecond);
      return app.requestSingleInstanceLock();
    },
    whenReady: () => app.whenReady(),
    useDarkTheme() {
      nativeTheme.themeSource = 'dark';
    },
    setDockIcon: (file) => app.dock?.setIcon(file),
    setLoginItem(on) {
      // During development the system would start Electron without the program.
      if (!app.isPackaged) return;
      if (platform === 'linux') setLinuxLoginItem(app.getName(), on && [launcher(), HIDDEN]);
      else app.setLoginItemSettings({ openAtLogin: on, args: [HIDDEN] });
    },

    openWindow,
    createTray,
    imageSize(file) {
      const image = nativeImage.createFromPath(file);
      return image.isEmpty() ? null : image.getSize();
    },

    handle(operation, answer) {
      ipcMain.handle(operation, (event, argument) => {
        // Frames in a window get no answer, since they could show any page. The window itself can't leave the program's
        // own page.
        if (event.senderFrame?.parent) throw new Error('not for frames');
        return answer(argument);
      });
    },
    async openPath(path) {
      const problem = await shell.openPath(path);
      if (problem) throw new Error(problem);
    },
    openExternal: (url) => shell.openExternal(url),

    onActivate: (activated) => void app.on('activate', activated),
    onBeforeQuit: (quitting) => void ends.push(quitting),
    onAllWindowsClosed: (closed) => void app.on('window-all-closed', closed),
    quit: () => app.quit(),
    exit: (code) => app.exit(code),
    relaunch: (execPath) => app.relaunch(execPath ? { execPath, args: [] } : {}),
  };
}

/** The program's file for later starts. An AppImage runs from a temporary folder, which is gone by then. */
const launcher = (): string => process.env.APPIMAGE ?? process.execPath;

function titleBar({ ownTitleBar }: WindowOptions): BrowserWindowConstructorOptions {
  if (!ownTitleBar) return {};
  return process.platform === 'darwin'
    ? { titleBarStyle: 'hidden', trafficLightPosition: { x: 12, y: 8 } }
    : { titleBarStyle: 'hidden', titleBarOverlay: { ...ownTitleBar } };
}

function openWindow(options: WindowOptions): ShellWindow {
  const { page, preload, icon, background, title, width, height, minWidth, minHeight, show = true } = options;
  const window = new BrowserWindow({
    title,
    width,
    height,
    show,
    autoHideMenuBar: true,
    ...titleBar(options),
    ...(minWidth && { minWidth }),
    ...(minHeight && { minHeight }),
    ...(background && { backgroundColor: background }),
    ...(icon && { icon }),
    webPreferences: {
      ...(preload && { preload }),
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
      spellcheck: false,
    },
  });
  const { webContents } = window;
  // A window shows the program's own page only, since any page in it would get the bridge to the program.
  webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  webContents.on('will-navigate', (event) => {
    if (event.url !== pathToFileURL(page).href) event.preventDefault();
  });
  void window.loadFile(page);

  return {
    show() {
      if (window.isMinimized()) window.restore();
      window.show();
      window.focus();
    },
    hide: () => window.hide(),
    minimize: () => window.minimize(),
    isDestroyed: () => window.isDestroyed(),
    send: (notice, data) => webContents.send(notice, data),
    onCloseRequest(decide) {
      window.on('close', (event) => {
        const decision = decide();
        if (decision === 'close') return;
        event.preventDefault();
        window[decision]();
      });
    },
    onLoaded: (done) => void webContents.on('did-finish-load', done),
  };
}

function createTray(image: TrayImage | null, tip: string): ShellTray {
  const picture = image ? nativeImage.createFromPath(image.file) : nativeImage.createEmpty();
  const size = image?.size;
  const tray = new Tray(size ? picture.resize({ width: size, height: size }) : picture);
  tray.setToolTip(tip);
  return {
    setMenu: (items) => tray.setContextMenu(Menu.buildFromTemplate(items.map(menuItem))),
    onClick(clicked) {
      tray.on('click', clicked);
      tray.on('double-click', clicked);
    },
  };
}

function menuItem(item: MenuItem): Electron.MenuItemConstructorOptions {
  if ('separator' in item) return { type: 'separator' };
  const { label, enabled = true, checked, onClick } = item;
  return {
    label,
    enabled,
    ...(checked !== undefined && { type: 'checkbox' as const, checked }),
    ...(onClick && { click: onClick }),
  };
}
