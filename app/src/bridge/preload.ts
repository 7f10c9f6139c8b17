/** Runs before the page, and gives it one object by which it reaches the application. */
import { contextBridge, type IpcRendererEvent, ipcRenderer } from 'electron';
import { NOTICES, REQUESTS } from './channels.ts';

const requests = REQUESTS.map((name) => [name, (given?: unknown) => ipcRenderer.invoke(name, given)]);

const notices = Object.entries(NOTICES).map(([name, channel]) => [
  name,
  (heard: (notice: unknown) => void) => {
    const listener = (_: IpcRendererEvent, notice: unknown) => heard(notice);
    ipcRenderer.on(channel, listener);
    return () => void ipcRenderer.removeListener(channel, listener);
  },
]);

contextBridge.exposeInMainWorld('tksrv', Object.fromEntries([...requests, ...notices]));
