/** The settings as a form: one table tells which field shows which key, and in which form. */
import { RETENTIONS } from '@tarvesk/wire';
import type { PageSettings, Settings } from '../src/settings/settings.ts';
import { at, button, field, tksrv } from './page.ts';

const SAVED_MS = 1500;

interface Form {
  show(field: HTMLInputElement, value: unknown): void;
  read(field: HTMLInputElement): unknown;
}

const split = (text: string, at: RegExp): string[] =>
  text
    .split(at)
    .map((part) => part.trim())
    .filter(Boolean);

const showText = (field: HTMLInputElement, value: unknown): void => {
  field.value = String(value ?? '');
};

const text: Form = { show: showText, read: ({ value }) => value.trim() };
const lines: Form = { show: showText, read: ({ value }) => split(value, /\n/).join('\n') };
const list: Form = {
  show: (field, value) => showText(field, Array.isArray(value) ? value.join('\n') : ''),
  read: ({ value }) => split(value, /[\n,]/),
};
const check: Form = {
  show(field, value) {
    field.checked = value === true;
  },
  read: ({ checked }) => checked,
};
const number = (otherwise: number): Form => ({
  show: (field, value) => showText(field, value ?? otherwise),
  read: ({ value }) => Number(value) || otherwise,
});

const FIELDS: readonly (readonly [id: string, key: keyof PageSettings, form: Form])[] = [
  ['cDomain', 'domain', text],
  ['cPort', 'port', number(8801)],
  ['cDomains', 'domains', lines],
  ['cReg', 'registrationEnabled', check],
  ['cInvite', 'inviteCode', text],
  ['cAdmins', 'admins', list],
  ['cRetention', 'retention', text],
  ['cStorageMax', 'storageMaxGB', number(5)],
  ['cFederation', 'federation', check],
  ['cNodes', 'nodes', lines],
  ['cRelay', 'relayUrl', text],
  ['cClusterEnabled', 'clusterEnabled', check],
  ['cClusterDomain', 'clusterDomain', text],
  ['cClusterSelfIp', 'clusterSelfIp', text],
  ['cClusterPort', 'clusterPort', number(443)],
  ['cClusterRegion', 'clusterRegion', text],
  ['cClusterRf', 'clusterRf', number(2)],
  ['cClusterPeers', 'clusterNodes', lines],
  ['cClusterDnsEnabled', 'clusterDnsEnabled', check],
  ['cClusterDnsZone', 'clusterDnsZone', text],
  ['cClusterDnsRecord', 'clusterDnsRecord', text],
  ['cClusterDnsDown', 'clusterDnsDown', number(300)],
  ['cAutostart', 'autostart', check],
  ['cCloseTray', 'closeToTray', check],
  ['cLang', 'lang', text],
];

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
  for (const [id, key, form] of FIELDS) form.show(field(id), shown[key]);
  matchNodesField();
}

function formPatch(): Partial<Settings> {
  const token = field('cClusterDnsToken').value.trim();
  return {
    ...Object.fromEntries(FIELDS.map(([id, key, form]) => [key, form.read(field(id))])),
    ...(token && { clusterDnsToken: token }),
  };
}

/** Whichever signs and blanks stand between the items of a list. */
const itemsIn = (id: string): string =>
  field(id)
    .value.split(/[\s,]+/)
    .filter(Boolean)
    .join();

/** Marks where something else is in force now than was typed: a value couldn't be taken, or brought another one along. */
function fillCorrected(settings: PageSettings): void {
  const typed = new Map(FIELDS.map(([id]) => [id, itemsIn(id)]));
  fillConfig(settings);
  for (const [id, items] of typed) field(id).classList.toggle('corrected', itemsIn(id) !== items);
  document.querySelector('.corrected')?.scrollIntoView({ block: 'nearest' });
}

let hiding: number | undefined;

export async function save(): Promise<void> {
  const saveButton = button('btnSave');
  saveButton.disabled = true;
  try {
    fillCorrected(await tksrv.setConfig(formPatch()));
  } finally {
    field('cClusterDnsToken').value = '';
    saveButton.disabled = false;
  }
  const note = at('saved').classList;
  note.add('shown');
  window.clearTimeout(hiding);
  hiding = window.setTimeout(() => note.remove('shown'), SAVED_MS);
}
