/** The settings as a form. */
import { customRetention, RETENTIONS } from '@tarvesk/wire';
import type { PageSettings } from '../src/settings/settings.ts';
import { I18N } from './i18n/index.ts';
import { at, button, field, tksrv, write } from './page.ts';

const SAVED_MS = 1500;

/** The fields of the form. Each has the name of its setting. */
const fields = () => [...document.querySelectorAll<HTMLInputElement>('#settings [name]')];

function addRetention(name: string): void {
  const option = new Option(name, name);
  if (name === 'forever') option.dataset.i18n = 'opt.forever';
  at('cRetention').append(option);
}

export const addRetentions = (): void => Object.keys(RETENTIONS).forEach(addRetention);

const secondsOf = (period: string): number => Number(RETENTIONS[period] ?? customRetention(period)?.seconds);

export function matchNodesField(): void {
  field('cNodes').disabled = !field('cFederation').checked;
}

/** How long messages are kept by the saved settings, while the form may already show another period. */
let retention = 'forever';

export function fillConfig(settings: PageSettings): void {
  retention = settings.retention || 'forever';
  // The file may name a period that isn't in the list, such as "45d". Saving must not change it.
  if (!document.querySelector(`#cRetention [value="${CSS.escape(retention)}"]`)) addRetention(retention);
  const shown: Record<string, unknown> = { ...settings, retention };
  for (const element of fields()) {
    const value = shown[element.name] ?? '';
    if (element.type === 'checkbox') element.checked = value === true;
    else element.value = Array.isArray(value) ? value.join('\n') : String(value);
  }
  matchNodesField();
}

/** The items of a list field, whether blanks, commas or line breaks stand between them. */
const itemsIn = ({ value }: HTMLInputElement): string =>
  value
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean)
    .join();

/**
 * Shows the saved settings, marks fields whose typed text was not taken as it was, and returns the refused texts. In
 * `domains` nothing is refused: the application may only have added the former domain.
 */
function fillCorrected(settings: PageSettings): string[] {
  const typed = fields().map((element) => [element, itemsIn(element), element.value.trim()] as const);
  fillConfig(settings);
  const refused: string[] = [];
  for (const [element, items, text] of typed) {
    const isOther = itemsIn(element) !== items;
    const isRefused = isOther && element.name !== 'domains';
    element.classList.toggle('corrected', isOther);
    element.ariaInvalid = String(isRefused);
    if (isRefused) refused.push(text || '…');
  }
  document.querySelector('.corrected')?.scrollIntoView({ block: 'nearest' });
  return refused;
}

/** Asks the operator before messages are kept for a shorter time: older ones may then be gone for good. */
function mayShorten(): boolean {
  const period = field('cRetention').value;
  const isShorter = secondsOf(period) < secondsOf(retention);
  return !isShorter || window.confirm(I18N.t('ask.retention', { period }));
}

let hiding: number | undefined;

/** Shows whether saving has worked. A success disappears by itself, a failure stays until something is typed. */
function tell(text: string, isGood: boolean): void {
  write('saved', text);
  at('saved').className = isGood ? 'shown' : 'shown bad';
  window.clearTimeout(hiding);
  if (isGood) hiding = window.setTimeout(hideNote, SAVED_MS);
}

export function hideNote(): void {
  at('saved').classList.remove('shown');
}

export async function save(): Promise<void> {
  if (!mayShorten()) return;
  const saveButton = button('btnSave');
  saveButton.disabled = true;
  const patch = fields().map(({ type, name, value, checked }) => [
    name,
    type === 'checkbox' ? checked : value,
  ]);
  try {
    const { settings, notSaved } = await tksrv.setConfig(Object.fromEntries(patch));
    if (notSaved !== null) {
      tell(I18N.t('notSaved', { e: I18N.cause(notSaved) }), false);
      return;
    }
    field('cClusterDnsToken').value = '';
    const refused = fillCorrected(settings);
    if (refused.length > 0) tell(I18N.t('refused', { values: refused.join(' · ') }), false);
    else tell(I18N.t('saved'), true);
  } finally {
    saveButton.disabled = false;
  }
}
