import assert from 'node:assert/strict';
import { test } from 'node:test';
import fc from 'fast-check';
import { judge, score, suggest, toEn, toRu } from '../src/layout-fix/index.ts';

for (const [typed, meant, words] of [
  ['ye ukfdyjt xnj', 'ну главное что', 3],
  ['pfdnhf  d\n10', 'завтра  в\n10', 2],
  ['ghbdtn ok', 'привет ok', 1],
  ['руддщ цщкдв', 'hello world', 2],
  ['ghbdtn, rfr ltkf?', 'привет, как дела?', 3],
  ['Встреча pfdnhf d 10', 'Встреча завтра в 10', 1],
  ['https://h.example/a ghbdtn', 'https://h.example/a привет', 1],
  ['anna:host.example ghbdtn vbh', 'anna:host.example привет мир', 2],
] as const) {
  test(`typed ${JSON.stringify(typed)}, meant ${JSON.stringify(meant)}`, () => {
    const suggestion = suggest(typed);
    assert.deepEqual([suggestion?.text, suggestion?.words], [meant, words]);
  });
}

test('what reads well stays', () => {
  for (const text of [undefined, ' ', 'hello world', 'привет', 'Привет, как дела?', 'ye,', 'x = {a: 1}']) {
    assert.equal(suggest(text), null);
  }
  assert.equal(judge('ok'), null);
});

test('keys move between the layouts, punctuation only where it is punctuation', () => {
  assert.equal(toRu('j,]`v, ghbdtn?'), 'объём, привет?');
  assert.equal(toEn('Руддщ, цщкдв.'), 'Hello? world/');
});

test('any text has a score between 0 and 1, and a suggestion moves keys only', () => {
  const text = fc.string({ unit: fc.constantFrom(...'qwertyuiopasdfgh ,.;[`привет ?1@:/'), maxLength: 40 });
  fc.assert(
    fc.property(text, (typed) => {
      for (const lang of ['ru', 'en'] as const) assert.ok(score(typed, lang) >= 0 && score(typed, lang) <= 1);
      const suggestion = suggest(typed);
      assert.equal((suggestion?.text ?? typed).length, typed.length);
    }),
  );
});
