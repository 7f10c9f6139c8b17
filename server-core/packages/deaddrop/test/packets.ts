/** Sealed packets as a homeserver leaves them, and its end of the node's protocol. */
import { bytesToHex, randomBytes } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import { curEpoch, mailboxOf, msgIdOf, signAck } from '@tarvesk/network';

/**
 * Both `mailbox` and `epoch` are fixed when this is called, so packets from one recipient share a
 * mailbox, while a second call makes a new key pair and with it another mailbox.
 */
export function recipient() {
  const { privateKey, publicKey } = ed25519Pair();
  const pub = bytesToHex(publicKey);
  const epoch = curEpoch();
  const mailbox = mailboxOf(pub, epoch);
  return {
    mailbox,
    packet(size = 316) {
      // The id is computed from the random content, so a packet passes the id check only while
      // `blob` and `msgId` stay together.
      const blob = randomBytes(size);
      return { msgId: msgIdOf(blob), mailbox, epoch, expiry: 0, blob };
    },
    ackOf: (msgId: string) => ({ msgId, pub, sig: signAck(privateKey, msgId) }),
  };
}

export type Packet = ReturnType<ReturnType<typeof recipient>['packet']>;
type Answer = Record<string, unknown>;

export function nodeClient(base: string) {
  const post = async (path: string, body: object): Promise<Answer> =>
    (await fetch(base + path, { method: 'POST', body: JSON.stringify(body) })).json();
  return {
    // `headers` are spread last, so a caller can replace a header that was derived from the
    // packet.
    async put({ msgId, mailbox, epoch, expiry, blob }: Packet, headers = {}): Promise<Answer> {
      const named = { 'x-dd-msgid': msgId, 'x-dd-mailbox': mailbox, 'x-dd-epoch': `${epoch}` };
      const response = await fetch(`${base}/dd/put`, {
        method: 'PUT',
        headers: { ...named, 'x-dd-expiry': `${expiry}`, ...headers },
        body: Buffer.from(blob),
      });
      // Fields of the JSON answer are spread over `status`, so an answer with its own `status`
      // would hide the HTTP code.
      return { status: response.status, ...(await response.json()) };
    },
    async poll(mailbox: string): Promise<string[]> {
      const { items } = (await post('/dd/poll', { mailbox })) as { items: { msgId: string }[] };
      return items.map(({ msgId }) => msgId);
    },
    async health(): Promise<Answer> {
      return (await fetch(`${base}/dd/health`)).json();
    },
    post,
  };
}
