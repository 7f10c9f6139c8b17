/**
 * The frame of a program that serves strangers: bounded requests, ports, periodic jobs, a start that tells the operator
 * what runs, and an end that loses nothing.
 *
 * ```ts
 * const health = (store: Store): Part<ServiceRequest> => ({
 *   routes: [{ method: 'GET', path: '/health', access: 'open', handle: () => ({ held: store.count() }) }],
 *   jobs: [{ name: 'уборка', everyMs: 60_000, run: () => store.sweep() }],
 *   close: () => store.close(),
 * });
 *
 * await runProgram({
 *   name: 'node',
 *   help: 'Хранит пакеты для других.\n\n  NODE_PORT   порт (8820)',
 *   async start() {
 *     const service = await openService({
 *       parts: [health(openStore('data'))],
 *       handler: (routes) => createHandler({ routes, request: (arrival) => new ServiceRequest(arrival), log }),
 *       ports: [portSetting('NODE_PORT', 8820)],
 *       log,
 *     });
 *     return { ...service, facts: [`порт: ${service.boundPorts}`, 'данные: data'] };
 *   },
 * });
 * ```
 *
 * - A route returns an object (200), `new Reply(status, body, headers)`, `refuse(status, text, code)`, or `WRITTEN` after
 *   it has used `request.res` itself. What it throws as an `AppError` with a status becomes such a refusal.
 * - Who may call is the program's business: `access` is a word of its own, and `admit` gives the words their meaning.
 * - A page of another website reaches only routes with `anyPage`, unless it asks as `isForeignPage` allows.
 * - `isLocalOperator(request.req)` tells the person at this machine from everybody whom a local proxy lets through.
 * - A part that answers packets, or must know the ports, has `start(service)`: it is called once the ports are open.
 */
export * from './client-ip.ts';
export * from './handler.ts';
export { byPath, readTls, type Tls } from './listeners.ts';
export * from './operator.ts';
export { type Packet, roadOf } from './packet.ts';
export { endParts, type Job, type Part } from './part.ts';
export * from './port-setting.ts';
export * from './program.ts';
export * from './quiet-log.ts';
export * from './request.ts';
export { type Answer, Reply, type Route, refuse, WRITTEN } from './route.ts';
export * from './service.ts';
export * from './version.ts';
