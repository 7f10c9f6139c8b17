/** Leaves the page one question to the node. */
import { contextBridge, ipcRenderer } from 'electron';

contextBridge.exposeInMainWorld('node', { status: () => ipcRenderer.invoke('status') });
