/** The object `tksrv` of the page. */
import type { DesktopUpdate, DesktopUpdater, UpdateNotice } from '@tarvesk/updates/desktop';
import type { PageSettings } from '../settings/settings.ts';
import type { Status } from '../supervisor/status.ts';

export type UpdateAnswer = { readonly current: string; readonly latest: string } & (
  | { readonly isNewer: true; readonly ready: true; readonly notes: string }
  | { readonly isNewer: true; readonly downloading: true; readonly percent: number }
  | { readonly isNewer: false }
);

/** The settings in force, and the reason when a change couldn't be saved. */
export interface Saved {
  readonly settings: PageSettings;
  readonly notSaved: string | null;
}

export interface Requests {
  getConfig(): PageSettings;
  /**
   * Changes the settings that `patch` names. Its values are those of the page's fields: texts, or whether a box is checked.
   */
  setConfig(patch: object): Promise<Saved>;
  getStatus(): Status;
  getLog(): readonly string[];
  restart(): void;
  openData(): void;
  openExternal(url: string): void;
  checkUpdate(): Promise<UpdateAnswer>;
  updateState(): DesktopUpdate & { readonly current: string };
  installUpdate: DesktopUpdater['installUpdate'];
}

export interface Notices {
  onStatus: Status;
  onLog: string;
  onUpdate: UpdateNotice;
}

export type Bridge = {
  readonly [R in keyof Requests]: (
    ...given: Parameters<Requests[R]>
  ) => Promise<Awaited<ReturnType<Requests[R]>>>;
} & {
  /** Returns a function that ends the subscription. */
  readonly [N in keyof Notices]: (heard: (notice: Notices[N]) => void) => () => void;
};
