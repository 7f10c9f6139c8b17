/** The homeserver for programs that run it themselves. */
export { hashPassword, newToken, tokHash, verifyPassword } from './accounts/index.ts';
export { type Config, loadConfig } from './config/index.ts';
export { createServer, type HomeserverHandle } from './server.ts';
export { StorageManager } from './storage/index.ts';
export { Store } from './store/index.ts';
