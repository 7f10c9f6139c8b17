/** The smallest program, for the tests of its start and end. */
import { DatabaseSync } from 'node:sqlite';
import { createHandler, openService, runProgram, ServiceRequest } from '../src/index.ts';

const log = (line: string) => console.log(line);

await runProgram({
  name: 'small',
  help: 'Отвечает, что жива.\n  PORT   порт',
  async start() {
    if (process.env.DISK === 'full')
      new DatabaseSync(':memory:').exec('PRAGMA max_page_count = 1; CREATE TABLE names (name)');
    if (process.env.DISK === 'broken') new DatabaseSync(import.meta.filename).exec('SELECT * FROM names');
    const service = await openService({
      parts: [
        { stop: () => log('files stop'), close: () => log('files close') },
        {
          routes: [
            {
              method: 'GET',
              path: '/health',
              access: 'open',
              handle() {
                log('asked');
                return { ok: true };
              },
            },
          ],
          stop: () => log('health stop'),
          close: () => Promise.reject(new Error('health close')),
        },
      ],
      handler: (routes) => createHandler({ routes, request: (arrival) => new ServiceRequest(arrival) }),
      ports: [Number(process.env.PORT)],
      host: '127.0.0.1',
      log,
    });
    return { ...service, facts: [`порт: ${service.boundPorts}`, 'данные: нет'] };
  },
});
