/** The code that a sign-in provider shows on its login page. */

export interface LoginQr {
  /** The provider's domain, with a port where it has one. */
  provider: string;
  reqId: string;
  nonce: string;
}

const LOGIN_QR = /^tarvesk-login:([a-z0-9.-]{1,253}(?::\d{1,5})?):([\w-]{8,64}):([\w-]{4,64})$/i;

/** Null for a code that is none of a login page. */
export function parseLoginQr(text: unknown): LoginQr | null {
  const [, provider, reqId, nonce] = (typeof text === 'string' && LOGIN_QR.exec(text.trim())) || [];
  return provider && reqId && nonce ? { provider: provider.toLowerCase(), reqId, nonce } : null;
}
