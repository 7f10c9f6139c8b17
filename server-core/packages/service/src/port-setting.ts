/** Reads a port from the environment. Throws when it is no port number, else a port would open that nobody chose. */
export function portSetting(name: string, otherwise: number, env = process.env): number {
  const text = env[name]?.trim();
  if (!text) return otherwise;
  const port = Number(text);
  if (Number.isInteger(port) && port > 0 && port < 65_536) return port;
  throw new Error(`${name}: нужен номер порта, а не «${text}»`);
}
