/** The smallest program, for the tests of its start and end. */
import { createHandler, openService, runProgram, ServiceRequest } from '../src/index.ts';

const log = (line: string) => console.log(line);

await runProgram({
  name: 'small',
  help: 'Отвечает, что жива.\n  --port N',
  options: { port: { type: 'string', default: '0' } },
  async start({ port }) {
    const service = await openService({
      parts: [
        { stop: () => log('files stop'), close: () => log('files close') },
        {
          routes: [{ method: 'GET', path: '/health', access: 'open', handle: () => ({ ok: true }) }],
          stop: () => log('health stop'),
          close: () => Promise.reject(new Error('health close')),
        },
      ],
      handler: (routes) => createHandler({ routes, request: (arrival) => new ServiceRequest(arrival) }),
      ports: [Number(port)],
      host: '127.0.0.1',
      log,
    });
    return { ...service, facts: ['данные: нет'], missing: ['нет ключа'] };
  },
});
