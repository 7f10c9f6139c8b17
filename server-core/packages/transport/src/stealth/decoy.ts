/** The web page that callers without the key see, so that a relay looks like a dull web server. */
import { utf8 } from '@tarvesk/crypto/bytes';

function page(headers: readonly string[], body: string): Uint8Array {
  const head = ['HTTP/1.1 200 OK', 'Server: nginx', 'Content-Type: text/html; charset=utf-8', ...headers];
  return utf8(`${head.join('\r\n')}\r\nContent-Length: ${utf8(body).length}\r\n\r\n${body}`);
}

export const DECOY_PAGE = page(
  ['Cache-Control: max-age=600'],
  '<!doctype html><html><head><title>Static CDN</title></head>' +
    '<body><h1>It works</h1><p>Edge node online.</p></body></html>',
);

/** The page of the media relay, and of plain HTTP ports that have nothing for browsers. */
export const SHORT_DECOY_BODY = '<!doctype html><html><body><h1>It works</h1></body></html>';
export const SHORT_DECOY_PAGE = page([], SHORT_DECOY_BODY);
