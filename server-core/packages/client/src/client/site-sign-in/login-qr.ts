/** Reads the QR code that a website's login page shows. */

export interface LoginQr {
  /** The domain of the sign-in provider, with its port if it has one. */
  provider: string;
  reqId: string;
  nonce: string;
}

const LOGIN_QR = /^tarvesk-login:([a-z0-9.-]{1,253}(?::\d{1,5})?):([\w-]{8,64}):([\w-]{4,64})$/i;

/** Reads the text of a scanned QR code. Null when it is not that of a login page. */
export function parseLoginQr(text: unknown): LoginQr | null {
  const [, provider, reqId, nonce] = (typeof text === 'string' && LOGIN_QR.exec(text.trim())) || [];
  return provider && reqId && nonce ? { provider: provider.toLowerCase(), reqId, nonce } : null;
}
