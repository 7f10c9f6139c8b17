/** Checks what a user enters for a site. */
import { domainToASCII } from 'node:url';
import { refusal } from '@tarvesk/basics';
import { asText, type Fields } from '@tarvesk/wire';
import type { Site } from '../records.ts';
import { logoOf } from '../site-card.ts';
import { isTestAddress, redirectOk } from './return-address.ts';

const MAX_REDIRECTS = 10;
const MAX_NAME = 80;
const DOMAIN = /^(?:localhost|(?=.{3,253}$)(?:[a-z0-9-]{1,63}\.)+[a-z0-9-]{2,63})$/;

function domainOf(value: unknown): string {
  const written = asText(value)
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/\/.*$/s, '')
    .replace(/:\d+$/, '');
  // Addresses name such a domain by its ASCII form, such as xn--80aairftm.xn--p1ai.
  const domain = domainToASCII(written);
  if (!DOMAIN.test(domain)) throw refusal('Укажите домен сайта, например shop.example.org');
  return domain;
}

function redirectsOf(value: unknown, domain: string): string[] {
  const given = Array.isArray(value) ? value.map(asText) : asText(value).split(/[\s,]+/);
  const addresses = [...new Set(given.map((address) => address.trim()).filter(Boolean))];
  if (addresses.length === 0) throw refusal('Нужен хотя бы один адрес возврата (redirect URI)');
  const kept = addresses.slice(0, MAX_REDIRECTS);
  const wrong = kept.find((address) => !redirectOk(address, domain));
  if (wrong !== undefined) {
    throw refusal(
      `Адрес возврата ${wrong}: только https на домене ${domain} (или http://localhost для проверки)`,
    );
  }
  return kept;
}

export function readSiteFields(body: Fields): Pick<Site, 'name' | 'domain' | 'redirects' | 'logo' | 'test'> {
  const name = typeof body.name === 'string' ? body.name.trim().slice(0, MAX_NAME) : '';
  if (!name) throw refusal('Укажите название сайта');
  const domain = domainOf(body.domain);
  const redirects = redirectsOf(body.redirect_uris, domain);
  return { name, domain, redirects, logo: logoOf(body.logo), test: redirects.some(isTestAddress) };
}
