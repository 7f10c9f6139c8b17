import assert from 'node:assert/strict';
import { test } from 'node:test';

test('a referral code comes only out of our own links', async () => {
  Object.assign(globalThis, { TARVESK_PROMO_SITE: 'https://site.example' });
  const { promoDeepLink, promoFromUrl, promoLink, refEventText, shareText } = await import(
    '@tarvesk/client/vpn-promo'
  );
  for (const [url, code] of [
    [promoLink(' ab-cd 12345', true), 'ABCD12345'],
    [promoDeepLink('abcd12345'), 'ABCD12345'],
    ['TARVESK://vpn/abcd12345', 'ABCD12345'],
    ['http://www.site.example:8080/?x=1&promo=abcd123456&ref=zzzzzzzzz', 'ABCD12345'],
    ['https://site.example.evil.test/?ref=ABCD12345', null],
    ['https://other.example/?ref=ABCD12345', null],
    ['https://site.example:x@other.example/?ref=ABCD12345', null],
    ['https://site.example/?ref=ABC', null],
  ] as const)
    assert.equal(promoFromUrl(url), code, url);
  assert.equal(
    shareText('abcd12345', 'en'),
    'Tarvesk-VPN, my promo code ABCD12345: https://site.example/?ref=ABCD12345',
  );
  assert.match(refEventText('много'), / 0 🪙/);
});
