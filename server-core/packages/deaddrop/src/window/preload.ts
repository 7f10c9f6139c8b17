/** The window's page can ask the node for its status, and nothing else. */
import { contextBridge, ipcRenderer } from 'electron';

contextBridge.exposeInMainWorld('node', { status: () => ipcRenderer.invoke('status') });
