import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { test } from 'node:test';
import { listen } from '../../../../tests/ports.ts';
import { help } from '../src/father/texts.ts';

const GUIDE = new URL('../../../../docs/bots.md', import.meta.url);
const hasPython = spawnSync('python3', ['-c', 'import requests']).status === 0;

test('a message that can’t be answered keeps the guide’s bot from nobody else', {
  skip: !hasPython && 'no Python with requests here',
}, async (t) => {
  const updates = ['!left', 'bob:x.org'].map((id, index) => ({
    update_id: index + 1,
    message: { chat: { id, type: 'private' }, text: 'hello' },
  }));
  const answered = Promise.withResolvers<string>();
  const refused: string[] = [];
  const api = createServer(async (request, response) => {
    let text = '';
    for await (const piece of request) text += piece;
    const { offset, chat_id: chat } = JSON.parse(text);
    const isRefused = chat === '!left';
    if (isRefused) refused.push(chat);
    else if (chat) answered.resolve(chat);
    response.writeHead(isRefused ? 500 : 200).end(
      JSON.stringify({
        ok: !isRefused,
        ...(isRefused
          ? { description: 'no longer a member' }
          : { result: chat ? {} : updates.slice(offset) }),
      }),
    );
  });
  const port = await listen(api);
  t.after(() => api.close());
  const [, program = ''] = /```python\n(.+?)```/s.exec(readFileSync(GUIDE, 'utf8')) ?? [];
  const code = program
    .replace('localhost:8840', `127.0.0.1:${port}`)
    .replace('import requests', 'import requests; time.sleep = print');
  const bot = spawn('python3', ['-c', code], { stdio: 'ignore' });
  t.after(() => bot.kill('SIGKILL'));
  assert.equal(await answered.promise, 'bob:x.org');
  assert.equal(refused.length, 3);
});

test('the father bot names a guide only where there is one', () => {
  assert.match(help(1), /getUpdates\)\.$/);
  assert.match(help(1, 'https://x.org/bots'), /Документация: https:\/\/x\.org\/bots$/);
});
