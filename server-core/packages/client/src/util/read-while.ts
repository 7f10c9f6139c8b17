/** Bodies from strangers may have no end. */

/** Reads until `take` has had enough, then closes the connection. */
export async function readWhile(response: Response, take: (chunk: Uint8Array) => boolean): Promise<void> {
  if (!response.body) {
    take(new Uint8Array(await response.arrayBuffer()));
    return;
  }
  for await (const chunk of response.body) if (!take(chunk)) break;
}
