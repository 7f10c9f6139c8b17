/** Referral codes of the network's VPN: their form, their links, and the texts around them. */
import { PROMO_SITE, PROMO_SITE_RU } from './client/build.ts';

export { PROMO_SITE, PROMO_SITE_RU };

export const PROMO_RE = /^[A-Z0-9]{9}$/;

const CODE_LENGTH = 9;
const SCHEME = 'tarvesk://';
const DEEP_LINK = `${SCHEME}vpn?promo=`;

export const normPromo = (text: unknown): string =>
  String(text ?? '')
    .trim()
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
    .slice(0, CODE_LENGTH);

export const isPromo = (text: unknown): boolean => typeof text === 'string' && PROMO_RE.test(text);

export const promoLink = (code: unknown, ru = false): string =>
  `${ru ? PROMO_SITE_RU : PROMO_SITE}/?ref=${encodeURIComponent(normPromo(code))}`;

export const promoDeepLink = (code: unknown): string => DEEP_LINK + encodeURIComponent(normPromo(code));

/** Whether the link leads to the VPN's own site. The whole host name counts, as others may begin with the same letters. */
function isOurs(url: string): boolean {
  if (url.toLowerCase().startsWith(SCHEME)) return true;
  const host = /^https?:\/\/([^:/?#]*)(?::\d*)?(?=[/?#]|$)/i.exec(url)?.[1]?.toLowerCase();
  const site = /^https?:\/\/([^:/?#]+)/i.exec(PROMO_SITE)?.[1]?.toLowerCase();
  return site !== undefined && [site, `www.${site}`, `ru.${site}`].includes(host ?? '');
}

/** The referral code in a link; null when it has none. */
export function promoFromUrl(url: unknown): string | null {
  const link = String(url ?? '').trim();
  if (!isOurs(link)) return null;
  const candidate =
    /[?&](?:ref|vpn|promo)=([a-z0-9]{1,16})/i.exec(link)?.[1] ??
    /^tarvesk:\/\/vpn\/([a-z0-9]{1,16})/i.exec(link)?.[1];
  const code = normPromo(candidate);
  return isPromo(code) ? code : null;
}

export function shareText(code: unknown, lang = 'ru', ru = false): string {
  const intro = lang === 'en' ? 'Tarvesk-VPN, my promo code' : 'Тарвеск-VPN, мой промокод';
  return `${intro} ${normPromo(code)}: ${promoLink(code, ru)}`;
}

export function refEventText(tovels: unknown, lang = 'ru'): string {
  const amount = Number(tovels) || 0;
  return lang === 'en'
    ? `You received ${amount} 🪙 for a VPN referral`
    : `Вам зачислено ${amount} 🪙 за привлечённого на VPN реферала`;
}
