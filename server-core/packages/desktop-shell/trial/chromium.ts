/**
 * Shows the programs' pages in an installed Chromium, for development and tests. The files are those of a release. Page
 * and program talk over the browser's own pipe, so no port is open to others.
 */
import { existsSync, readFileSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import type { ShellWindow, WindowOptions } from '../src/types.ts';
import { createRecordedShell, type RecordedOptions, recordedWindow } from './recorded.ts';

export const CHROMIUM = ['/usr/bin/chromium', '/usr/bin/chromium-browser', '/usr/bin/google-chrome'].find(
  existsSync,
);

export interface ChromiumOptions extends RecordedOptions {
  readonly headless?: boolean;
  readonly locale?: string;
  readonly timezoneId?: string;
}

/** Stands for Electron in the preload script. This text runs in the page. */
const BRIDGE = `
const heard = new Map();
globalThis.__notice = (channel, data) => heard.get(channel)?.forEach((listener) => listener({}, data));
const electron = {
  contextBridge: { exposeInMainWorld: (name, api) => Object.defineProperty(globalThis, name, { value: Object.freeze(api) }) },
  ipcRenderer: {
    invoke: (operation, argument) => globalThis.__ask(operation, argument),
    on: (channel, listener) => void heard.set(channel, (heard.get(channel) ?? new Set()).add(listener)),
    removeListener: (channel, listener) => void heard.get(channel)?.delete(listener),
  },
};
`;

const withBridge = (preload: string): string =>
  `{${BRIDGE}((require) => {${readFileSync(preload, 'utf8')}\n})(() => electron);}`;

export async function createChromiumShell(options: ChromiumOptions) {
  const { headless = true, locale = 'en-US', timezoneId = 'Europe/Berlin' } = options;
  const browser: Browser = await chromium.launch({
    // Without a Chromium at one of the usual paths, another installed browser is used. Windows always has Edge.
    ...(CHROMIUM
      ? { executablePath: CHROMIUM }
      : { channel: process.platform === 'win32' ? 'msedge' : 'chrome' }),
    headless,
    args: ['--no-sandbox'],
    ignoreDefaultArgs: ['--hide-scrollbars'],
  });
  const recorded = createRecordedShell({
    ...options,
    onExit: (code) => void browser.close().finally(() => options.onExit?.(code)),
  });
  const faults: string[] = [];
  let shown = Promise.withResolvers<Page>();

  async function open(window: WindowOptions, loaded: () => void): Promise<Page> {
    const { page: file, preload, width, height } = window;
    const context = await browser.newContext({ viewport: { width, height }, locale, timezoneId });
    const page = await context.newPage();
    page.on('pageerror', (error) => faults.push(error.message));
    page.on('console', (message) => {
      if (message.type() === 'error') faults.push(message.text());
    });
    const address = pathToFileURL(file).href;
    await page.exposeBinding('__ask', ({ frame }, operation: string, argument?: unknown) => {
      // Only the program's own page gets answers. Unlike a released window, this one can be led to other pages.
      if (frame.url() !== address) throw new Error('not for other pages');
      return recorded.ask(operation, argument);
    });
    if (preload) await page.addInitScript(withBridge(preload));
    page.on('load', loaded);
    await page.goto(address);
    return page;
  }

  recorded.shell.openWindow = (window): ShellWindow => {
    const frame = recordedWindow(window, () => {
      shown = Promise.withResolvers();
      void page.then((opened) => opened.context().close()).catch(() => {});
      for (const closed of recorded.listeners.allClosed) closed();
    });
    recorded.windows.push(frame);
    const page = open(window, frame.load);
    page.then(shown.resolve, shown.reject);
    const { send } = frame;
    frame.send = (notice, data) => {
      send(notice, data);
      const given = JSON.stringify([notice, data]).slice(1, -1);
      page
        .then((opened) => opened.evaluate(`globalThis.__notice(${given})`))
        .catch(() => {
          // The window was closed before the notice arrived.
        });
    };
    return frame;
  };

  return {
    ...recorded,
    /** Errors of the pages, both uncaught ones and those in the console. */
    faults,
    /** The page of the open window. */
    page: (): Promise<Page> => shown.promise,
  };
}
