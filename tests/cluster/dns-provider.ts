/** Stands in for a DNS provider, and refuses whatever the real one refuses. */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { isIPv4 } from 'node:net';
import { text } from 'node:stream/consumers';
import { listen } from '../ports.ts';

const ZONE_ID = 'a1'.repeat(16);
export const DNS_TOKEN = 'token-of-the-operator';

interface DnsRecord {
  id: string;
  name: string;
  content: string;
}

interface ApiRequest {
  body: Record<string, unknown>;
  query: URLSearchParams;
  id: string;
}

type Answer = [status: number, result: unknown];

export async function startDnsProvider(zone: string, addresses: readonly string[] = []) {
  let made = 0;
  const record = (name: string, content: string): DnsRecord => ({ id: `record${++made}`, name, content });
  let records = addresses.map((ip) => record(zone, ip));
  const refused: string[] = [];

  const inZone = (name: unknown) => name === zone || String(name).endsWith(`.${zone}`);

  const routes: Record<string, (request: ApiRequest) => Answer> = {
    'GET zones': ({ query }) => [200, query.get('name') === zone ? [{ id: ZONE_ID, name: zone }] : []],
    'GET records': ({ query }) => [200, records.filter(({ name }) => name === query.get('name'))],
    'POST records': ({ body: { type, name, content, ttl, proxied } }) => {
      if (type !== 'A' || !isIPv4(String(content))) return [400, 'Content for A record must be a valid IPv4'];
      if (!inZone(name)) return [400, 'The name is not in the zone'];
      if (proxied !== false || Number(ttl) < 60) return [400, 'Invalid TTL'];
      if (records.some((held) => held.name === name && held.content === content))
        return [400, 'An identical record already exists.'];
      const created = record(String(name), String(content));
      records.push(created);
      return [200, created];
    },
    'DELETE record': ({ id }) => {
      if (!records.some((held) => held.id === id)) return [404, 'Record does not exist.'];
      records = records.filter((held) => held.id !== id);
      return [200, { id }];
    },
  };

  function answer(request: IncomingMessage, url: URL, body: string): Answer {
    if (request.headers.authorization !== `Bearer ${DNS_TOKEN}`) return [403, 'Authentication error'];
    const [, start, zoneId, kind, id = ''] = url.pathname.split('/');
    if (start !== 'zones' || (zoneId && (zoneId !== ZONE_ID || kind !== 'dns_records')))
      return [404, 'Could not route the request'];
    const route = routes[`${request.method} ${id ? 'record' : zoneId ? 'records' : 'zones'}`];
    if (!route) return [405, 'Method not allowed'];
    return route({ body: body ? JSON.parse(body) : {}, query: url.searchParams, id });
  }

  const server = createServer(async (request: IncomingMessage, response: ServerResponse) => {
    const url = new URL(request.url ?? '', 'http://dns.test');
    const [status, result] = answer(request, url, await text(request));
    const success = status === 200;
    if (!success) refused.push(`${request.method} ${result}`);
    response.writeHead(status, { 'content-type': 'application/json' });
    response.end(JSON.stringify(success ? { success, result } : { success, errors: [{ message: result }] }));
  });
  const port = await listen(server);
  return {
    url: `http://127.0.0.1:${port}`,
    /** The requests that were refused. */
    refused,
    addresses: () => records.map(({ content }) => content).sort(),
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}
