/** Sends one report to the address that the operator has chosen. */
import { type HttpClient, jsonPost } from '@tarvesk/platform';

const REPORT_MS = 8000;
/** The answer is not used, so only its beginning is read. */
const ANSWER_BYTES = 1024;

export const postReport = (
  http: Pick<HttpClient, 'request'>,
  url: string,
  report: object,
  headers: Record<string, string> = {},
): Promise<unknown> =>
  http.request({
    url,
    ...jsonPost(report, headers),
    timeoutMs: REPORT_MS,
    maxBytes: ANSWER_BYTES,
    truncate: true,
    allowPrivate: true,
  });
