/** The page on which a person says who wants to sign in. */
import { readFileSync } from 'node:fs';
import { qrSvg } from '@tarvesk/client/qr';
import { OAUTH_REQ_TTL } from '../login-events.ts';
import type { Kept, Site } from '../records.ts';
import { escapeHtml } from './page.ts';
import type { textsFor } from './texts.ts';

const SCRIPT = readFileSync(new URL('login-script.js', import.meta.url), 'utf8');

interface LoginPage {
  reqId: string;
  /** Only the page has it, not the QR code that others may see: it gets the answer. */
  pageKey: string;
  site: Kept<Site>;
  /** What the app reads from the page's QR code. */
  loginText: string;
  texts: ReturnType<typeof textsFor>;
}

export function loginPage({ reqId, pageKey, site, loginText, texts }: LoginPage): string {
  const logo = site.logo ? `<img class="logo" src="${escapeHtml(site.logo)}" alt="">` : '';
  return `${logo}
<h1>🪙 ${texts.title}</h1>
<p class="site">${texts.site} <b>${escapeHtml(site.name)}</b> · ${escapeHtml(site.domain)}${site.test ? ` · ${texts.test}` : ''}<br>
<small>${texts.owner}: ${escapeHtml(site._owner)}</small></p>
<div id="login" data-request="${escapeHtml(reqId)}" data-key="${escapeHtml(pageKey)}" data-lasts="${OAUTH_REQ_TTL}" data-errors="${escapeHtml(JSON.stringify(texts.errors))}">
<form id="ask">
<input id="user" name="username" placeholder="${texts.placeholder}" aria-label="${texts.address}" autocomplete="username" autocapitalize="none" autocorrect="off" spellcheck="false" required autofocus>
<button id="start">${texts.next}</button>
<p class="hint">${texts.scan}</p>
<div class="qr">${qrSvg(loginText, { margin: 2 })}</div>
<p class="hint">${texts.noPassword}</p>
</form>
<div id="confirm" hidden>
<p class="hint">${texts.pick}</p>
<p class="number" id="number" role="status"></p>
<p id="who"></p>
<p class="hint">${texts.noRequest}</p>
</div>
<p class="error" id="error" role="alert"></p>
<p id="again" hidden>${texts.again}</p>
</div>
<script>${SCRIPT}</script>`;
}
