/** The page's elements and its one way to the application. */
import type { Bridge } from '../src/bridge/types.ts';

declare global {
  interface Window {
    readonly tksrv: Bridge;
  }
}

export const { tksrv } = window;

export function at<E extends HTMLElement = HTMLElement>(id: string): E {
  const element = document.getElementById(id);
  if (!element) throw new Error(`no element ${id}`);
  return element as E;
}

export const field = (id: string) => at<HTMLInputElement>(id);
export const button = (id: string) => at<HTMLButtonElement>(id);

export function write(id: string, text: string): void {
  at(id).textContent = text;
}
