/**
 * Sends requests to other nodes of the cluster. A request goes to the node's own address and names the cluster's
 * domain, since all nodes share that domain's certificate.
 */
import type { HttpClient } from '@tarvesk/platform';

const MAX_REPLY = 2_000_000;

export type NodeDialer = (
  node: { readonly url: string },
  path: string,
  options: { readonly timeoutMs: number; readonly body?: string },
) => Promise<{ status: number; body: string }>;

export const createNodeDialer =
  (http: HttpClient, domain: string): NodeDialer =>
  async ({ url }, path, { timeoutMs, body }) => {
    const reply = await http.request({
      url: url + path,
      // The certificate is checked against the cluster's domain, and not against the node's address.
      headers: { host: domain, ...(body !== undefined && { 'content-type': 'application/json' }) },
      ...(body !== undefined && { method: 'POST', body }),
      timeoutMs,
      maxBytes: MAX_REPLY,
      truncate: true,
      // Nodes may have private addresses, since the operator has listed them.
      allowPrivate: true,
    });
    return { status: reply.status, body: reply.body.toString('utf8') };
  };
