/** The name by which a request is remembered. One that comes both directly and through a node is carried out once. */
export const requestId = (signature: string): string => `sig:${signature.slice(0, 64)}`;
