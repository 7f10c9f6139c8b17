import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  baseOfFeed,
  looksRussian,
  manifestUrls,
  RU_HOME_DOMAIN,
  RU_TIMEZONES,
  rehost,
  shortHost,
  UPDATE_BASES,
  updateBases,
} from '@tarvesk/client/update-hosts';

test('who is in Russia', () => {
  assert.equal(RU_TIMEZONES.size, 27);
  for (const [signals, expected] of [
    [undefined, false],
    [{ country: ' ru', timeZone: 'Europe/Berlin' }, true],
    [{ country: 'DE', timeZone: 'Europe/Moscow' }, false],
    [{ homeDomain: 'alice:Example.RU.', timeZone: 'Europe/Berlin' }, true],
    [{ homeDomain: RU_HOME_DOMAIN }, true],
    [{ homeDomain: `x.${RU_HOME_DOMAIN}` }, true],
    [{ homeDomain: `x${RU_HOME_DOMAIN}` }, false],
    [{ timeZone: 'Europe/Berlin', locale: 'ru-RU' }, false],
    [{ timeZone: 'UTC', locale: ['en-US', 'ru'] }, true],
    [{ locale: 'rus' }, false],
  ] as const)
    assert.equal(looksRussian(signals), expected, JSON.stringify(signals));
});

test('addresses follow the live table, and files their mirror', (t) => {
  const { main, ru, world } = UPDATE_BASES;
  t.after(() => Object.assign(UPDATE_BASES, { ru }));
  assert.deepEqual(updateBases({ country: 'RU' }), [main, ru, world]);
  assert.deepEqual(manifestUrls('/m.json', {}, [`${main}/m.json`, '', 'https://old.test/m.json']), [
    ...[world, main, ru].flatMap((base) => [`${base}/api/m.json`, `${base}/m.json`]),
    'https://old.test/m.json',
  ]);
  UPDATE_BASES.ru = 'https://new.test/update';
  assert.equal(updateBases().at(-1), 'https://new.test/update');

  for (const [feed, base] of [
    ['https://a.test/update/api/m.json?t=1', 'https://a.test/update'],
    ['https://a.test/update/m.json', 'https://a.test/update'],
  ] as const)
    assert.equal(baseOfFeed(feed), base);
  for (const [url, expected] of [
    ['https://a.test/x/y/app.zip?v=1', 'https://b.test/update/app.zip'],
    ['https://a.test/update/models/ru.bin', 'https://b.test/update/models/ru.bin'],
    ['https://b.test/update/app.zip?v=1', 'https://b.test/update/app.zip?v=1'],
    ['https://a.test/update/', 'https://a.test/update/'],
  ] as const)
    assert.equal(rehost(url, 'https://b.test/update/'), expected);
  assert.equal(shortHost('https://a.test/update'), 'a.test');
});
