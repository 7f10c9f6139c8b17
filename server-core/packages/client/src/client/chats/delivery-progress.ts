/** How many devices of the recipient have a sent message. */
import { CLIENT, cutOr, type Fields, fieldsOf, isFields, listOf, textsOf, withQuery } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';

interface DeviceProgress {
  readonly label: string;
  readonly sub: string;
  readonly kind: 'phone' | 'laptop' | 'computer';
  /** "legacy": an old device, which never confirms. */
  readonly state: 'ok' | 'missing' | 'legacy' | 'wait';
}

export interface DeliveryProgress {
  readonly total: number;
  readonly done: number;
  /** Devices without a copy: `resendText` brings them one. */
  readonly gap: string[];
  readonly legacy: number;
  /** Whether there is nothing more to wait for. */
  readonly complete: boolean;
  readonly confirmed?: boolean;
  /** The recipient's side has deleted the message. */
  readonly purged?: true;
  /** The devices one by one, if the recipient lets others see them. */
  readonly list?: DeviceProgress[];
}

export interface DeliveryReportMembers {
  /** Gets the homeserver's report for `TarveskClient.devProgress`. Without a report it names no devices. */
  deliveryGaps(peer: string, msgIds: string | readonly string[]): Promise<Fields>;
}

const MAX_LABEL = 60;

const own = (lists: unknown, name: string): unknown =>
  isFields(lists) && Object.hasOwn(lists, name) ? lists[name] : undefined;

/** Reads how far a message has got. Null when the report says nothing about it. */
export function devProgress(report: unknown, msgId: string): DeliveryProgress | null {
  if (!isFields(report) || !msgId) return null;
  const devices = textsOf(report.devices);
  const total = devices.length;
  if (listOf(report.purged).includes(msgId)) {
    return { total, done: total, gap: [], legacy: 0, complete: true, purged: true };
  }
  const missing = own(report.gaps, msgId);
  if (!Array.isArray(missing)) return null;

  const gap = textsOf(missing);
  const confirmations = own(report.acked, msgId);
  const confirmed = Array.isArray(confirmations);
  const acked = textsOf(confirmations);
  const old = Number(report.v) >= 2 ? textsOf(report.legacy) : [];
  const legacy = old.filter((device) => !gap.includes(device) && !acked.includes(device));
  const done = confirmed ? acked.length : Math.max(0, total - gap.length);
  const complete = gap.length === 0 && done + legacy.length >= total;

  const stateOf = (device: string): DeviceProgress['state'] => {
    if (acked.includes(device)) return 'ok';
    if (gap.includes(device)) return 'missing';
    return legacy.includes(device) ? 'legacy' : 'wait';
  };
  const describe = (device: string): DeviceProgress => {
    const { label, sub, kind } = fieldsOf(own(report.devList, device));
    return {
      label: cutOr(label, MAX_LABEL, '') || '—',
      sub: cutOr(sub, MAX_LABEL, ''),
      kind: kind === 'phone' || kind === 'laptop' ? kind : 'computer',
      state: stateOf(device),
    };
  };
  return {
    total,
    done,
    gap,
    legacy: legacy.length,
    complete,
    confirmed,
    ...(isFields(report.devList) && { list: devices.map(describe) }),
  };
}

export const deliveryReports = (c: Client): DeliveryReportMembers => ({
  async deliveryGaps(peer, msgIds) {
    const nothing = { devices: [], gaps: {} };
    const ids = textsOf([msgIds].flat());
    if (ids.length === 0) return nothing;
    return c
      ._get(withQuery(`${CLIENT}delivery-gaps`, { to: peer, msgIds: ids.join(',') }))
      .catch(() => nothing);
  },
});
