/** All that the page and the application can say to each other. */
export const REQUESTS = [
  'getConfig',
  'setConfig',
  'getStatus',
  'getLog',
  'restart',
  'openData',
  'openExternal',
  'checkUpdate',
  'updateState',
  'installUpdate',
] as const;

export const NOTICES = { onStatus: 'status', onLog: 'log', onUpdate: 'update' } as const;
