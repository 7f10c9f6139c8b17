/** The dashboard: shows the homeserver, and lets the operator change and restart it. */
import { BUILD_SETTINGS } from '@tarvesk/network/releases';
import { addRetentions, fillConfig, hideNote, matchNodesField, save } from './form.ts';
import { I18N } from './i18n/index.ts';
import { addLine, showLines } from './log-view.ts';
import { at, button, field, tksrv } from './page.ts';
import { renderLastStatus, renderStatus } from './status-view.ts';
import { applyUpd, catchUp, wireUpdates } from './updates-view.ts';

function relocalize(lang: string): void {
  I18N.setLang(lang);
  document.documentElement.lang = I18N.lang();
  I18N.applyI18n();
  renderLastStatus();
}

function wireControls(): void {
  at('settings').addEventListener('submit', (event) => {
    event.preventDefault();
    void save();
  });
  button('btnRestart').addEventListener('click', () => void tksrv.restart());
  button('btnData').addEventListener('click', () => void tksrv.openData());
  button('dnsHelp').addEventListener(
    'click',
    () => void tksrv.openExternal(BUILD_SETTINGS.pages.cloudflareToken),
  );
  at('settings').addEventListener('input', ({ target }) => {
    hideNote();
    if (!(target instanceof Element)) return;
    target.classList.remove('corrected');
    target.ariaInvalid = null;
  });
  // A focused number field is left when the mouse wheel turns: scrolling the page would change its number.
  at('settings').addEventListener(
    'wheel',
    () => {
      const { activeElement } = document;
      if (activeElement instanceof HTMLInputElement && activeElement.type === 'number') activeElement.blur();
    },
    { passive: true },
  );
  field('cFederation').addEventListener('change', matchNodesField);
  field('cLang').addEventListener('change', () => {
    const lang = field('cLang').value;
    relocalize(lang);
    tksrv.setConfig({ lang }).catch(() => {
      // The page keeps the new language even when the choice can't be saved.
    });
  });
  wireUpdates();
}

async function init(): Promise<void> {
  addRetentions();
  const settings = await tksrv.getConfig();
  relocalize(settings.lang);
  fillConfig(settings);
  // The page listens for changes before it asks for the present state, or it would miss a change in between.
  tksrv.onStatus(renderStatus);
  renderStatus(await tksrv.getStatus());
  tksrv.onLog(addLine);
  tksrv.onUpdate(applyUpd);
  wireControls();
  await catchUp();
  showLines(await tksrv.getLog());
}

void init();
