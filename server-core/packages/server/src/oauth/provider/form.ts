/** Reads a form that a site posts. Some send JSON. */
import { asText } from '@tarvesk/wire';
import type { RouteRequest } from '../../http/route.ts';

const MAX_FORM = 64 * 1024;

export type Form = Readonly<Record<string, string>>;

export async function readForm({ req, body, rawBody }: RouteRequest): Promise<Form> {
  if (req.headers['content-type']?.includes('application/json')) {
    const fields = await body().catch(() => ({}));
    return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, asText(value)]));
  }
  return Object.fromEntries(new URLSearchParams((await rawBody(MAX_FORM)).toString('utf8')));
}
