/** How a request is known that was carried out, by whichever road it comes again. */
export const requestId = (signature: string): string => `sig:${signature.slice(0, 64)}`;
