/** The frame of every page that the provider shows in a browser. */
import { readFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { type RouteRequest, WRITTEN } from '../../http/route.ts';
import { textsFor } from './texts.ts';

const STYLE = readFileSync(new URL('page.css', import.meta.url), 'utf8');
const HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'x-frame-options': 'DENY',
  'content-security-policy':
    "default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'unsafe-inline'; connect-src 'self'; form-action 'self'",
  'referrer-policy': 'no-referrer',
  'cache-control': 'no-store',
};
const ESCAPES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Every value from outside passes through here on its way into a page. */
export const escapeHtml = (value: string | null | undefined): string =>
  (value ?? '').replace(/[&<>"']/g, (character) => ESCAPES[character] ?? '');

type Visit = Pick<RouteRequest, 'req' | 'res'>;

/** `inner` is markup. */
export function page({ req, res }: Visit, status: number, title: string, inner: string): typeof WRITTEN {
  res.writeHead(status, HEADERS);
  res.end(`<!doctype html>
<html lang="${textsFor(req).lang}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
</head>
<body>
<main>${inner}</main>
</body>
</html>
`);
  return WRITTEN;
}

type Refusal = 'unknownSite' | 'wrongReturn' | 'blocked' | 'tooMany';

export function errorPage(visit: Visit, reason: Refusal, status = 400): typeof WRITTEN {
  const texts = textsFor(visit.req);
  const inner = `<h1>${texts.impossible}</h1><p class="error" role="alert">${texts[reason]}</p>`;
  return page(visit, status, texts.impossible, inner);
}

export function redirect(res: ServerResponse, location: string): typeof WRITTEN {
  // A header holds no letters of other scripts; a parsed address has them encoded.
  res.writeHead(302, { location: URL.parse(location)?.href ?? location, 'cache-control': 'no-store' }).end();
  return WRITTEN;
}
