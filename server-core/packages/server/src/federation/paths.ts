/** Under this path homeservers reach each other; every POST to it is signed. */
export const FEDERATION = '/_tarvesk/federation/v1/';
