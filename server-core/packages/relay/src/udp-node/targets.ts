/** The homeservers at which a UDP node registers. */

export interface Target {
  readonly url: string;
  readonly token: string;
}

/**
 * Reads the homeservers from the settings: pairs of "address|token" in `URT_SERVERS`, and one more in `URT_SERVER` and
 * `URT_TOKEN`.
 */
export function parseTargets(env: NodeJS.ProcessEnv = process.env): Target[] {
  const pairs = (env.URT_SERVERS ?? '')
    .trim()
    .split(/[;\r\n]+/)
    .map((pair) => {
      const bar = pair.indexOf('|');
      return bar > 0 ? [pair.slice(0, bar), pair.slice(bar + 1)] : [];
    });
  const targets = new Map<string, Target>();
  for (const [address = '', secret = ''] of [...pairs, [env.URT_SERVER, env.URT_TOKEN]]) {
    const [url, token] = [address.trim().replace(/\/+$/, ''), secret.trim()];
    if (url && token) targets.set(`${url}|${token}`, { url, token });
  }
  return [...targets.values()];
}
