/** The settings as a form. */
import { RETENTIONS } from '@tarvesk/wire';
import type { PageSettings } from '../src/settings/settings.ts';
import { at, button, field, tksrv } from './page.ts';

const SAVED_MS = 1500;

/** Each bears the name of its setting. */
const fields = () => [...document.querySelectorAll<HTMLInputElement>('#settings [name]')];

export function addRetentions(): void {
  for (const name of Object.keys(RETENTIONS)) {
    const option = new Option(name, name);
    if (name === 'forever') option.dataset.i18n = 'opt.forever';
    at('cRetention').append(option);
  }
}

export function matchNodesField(): void {
  field('cNodes').disabled = !field('cFederation').checked;
}

export function fillConfig(settings: PageSettings): void {
  const shown = {
    ...settings,
    retention: settings.retention || 'forever',
    clusterNodes: settings.clusterNodes || settings.clusterPeers,
  };
  for (const element of fields()) {
    const value = (shown as Record<string, unknown>)[element.name] ?? '';
    if (element.type === 'checkbox') element.checked = value === true;
    else element.value = Array.isArray(value) ? value.join('\n') : String(value);
  }
  matchNodesField();
}

/** Whichever signs and blanks stand between the items of a list. */
const itemsIn = ({ value }: HTMLInputElement): string =>
  value
    .split(/[\s,]+/)
    .filter(Boolean)
    .join();

/** Marks where something else is in force now than was typed: a value couldn't be taken, or brought another one along. */
function fillCorrected(settings: PageSettings): void {
  const typed = fields().map((element) => [element, itemsIn(element)] as const);
  fillConfig(settings);
  for (const [element, items] of typed) element.classList.toggle('corrected', itemsIn(element) !== items);
  document.querySelector('.corrected')?.scrollIntoView({ block: 'nearest' });
}

let hiding: number | undefined;

export async function save(): Promise<void> {
  const saveButton = button('btnSave');
  saveButton.disabled = true;
  const patch = fields().map(({ type, name, value, checked }) => [
    name,
    type === 'checkbox' ? checked : value,
  ]);
  field('cClusterDnsToken').value = '';
  try {
    fillCorrected(await tksrv.setConfig(Object.fromEntries(patch)));
  } finally {
    saveButton.disabled = false;
  }
  const note = at('saved').classList;
  note.add('shown');
  window.clearTimeout(hiding);
  hiding = window.setTimeout(() => note.remove('shown'), SAVED_MS);
}
