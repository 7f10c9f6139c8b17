import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HttpClient } from '@tarvesk/platform';
import { createTariff } from '../../src/drive-directory/tariff.ts';

const cfg = {
  driveFreeQuotaGb: 3,
  driveGraceDays: 10,
  driveMediaHoldDays: 3,
  bankEconUrl: 'https://wallet.example/econ',
  bankEconMs: 1000,
};
const answering = (document: unknown): Pick<HttpClient, 'request'> => ({
  request: async () => ({ status: 200, headers: {}, body: Buffer.from(JSON.stringify(document)) }),
});

for (const [name, document, quota, grace, url] of [
  ['zeros', { freeQuotaGb: 0, graceDays: 0 }, 3, 0],
  ['a grace of null', { freeQuotaGb: 5, graceDays: null }, 5, 0],
  ['no grace', { freeQuotaGb: 5 }, 5, 10],
  ['another document', { graceDays: 1 }, 3, 10],
  ['switched off', { freeQuotaGb: 5 }, 3, 10, 'OFF'],
] as const) {
  test(`the drive's tariff: ${name}`, async () => {
    const tariff = createTariff({ ...cfg, ...(url && { bankEconUrl: url }) }, answering(document));
    await tariff.refresh();
    assert.deepEqual(
      [tariff.current.freeQuotaGb, tariff.current.graceDays, tariff.periodMs],
      [quota, grace, 60_000],
    );
  });
}
