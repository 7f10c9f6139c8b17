/** Tells senders which devices of a recipient have their messages. */
import { isFields } from '@tarvesk/wire';
import type { DeviceRecord } from '../store/index.ts';
import type { Gone } from './gone.ts';
import { includes } from './local.ts';
import type { DeliveryOptions } from './types.ts';

const REQUEST_MS = 6000;
const MAX_LABEL = 60;

export function createGaps(
  { store, rules, federation }: DeliveryOptions,
  { recipientGone }: Pick<Gone, 'recipientGone'>,
) {
  /**
   * The names of the recipient's devices. Null unless the recipient shows them to senders, and has a message from this
   * one.
   */
  function devListFor(
    to: string,
    msgIds: readonly string[],
    requester: string | null,
  ): Record<string, DeviceLabel> | null {
    try {
      const privacy = store.getPrivacy(to);
      if (privacy?.showDevices !== true || !requester || includes(privacy.blocked, requester)) return null;
      if (!msgIds.some((msgId) => store.messageMeta(msgId)?.from === requester)) return null;
      const labels = emptyMap<DeviceLabel>();
      for (const device of store.getDevices(to)) labels[device.deviceId] = labelOf(device);
      return labels;
    } catch {
      return null;
    }
  }

  function localGaps(
    to: string,
    msgIds: readonly string[],
    requester: string | null,
  ): Record<string, unknown> {
    const devices = store.deviceIdsOf(to);
    const positions = new Map<string, number>();
    for (const device of devices) {
      if (store.isAckMode(to, device)) positions.set(device, store.getAck(to, device) ?? 0);
    }

    const gaps = emptyMap<string[]>();
    const acked = emptyMap<string[]>();
    const purged: string[] = [];
    for (const msgId of msgIds) {
      if (store.isPurged(to, msgId, requester ?? undefined)) {
        // The recipient has deleted the message. No device is reported to lack it, so that clients of older releases
        // stop asking.
        gaps[msgId] = [];
        acked[msgId] = devices;
        purged.push(msgId);
        continue;
      }
      const copies = store.msgSeqByDevice(to, msgId);
      const copyOf = (device: string) => copies.devices.get(device) ?? copies.accountSeq;
      gaps[msgId] = devices.filter((device) => copyOf(device) === null);
      acked[msgId] = devices.filter((device) => {
        const [copy, position] = [copyOf(device), positions.get(device)];
        return copy !== null && position !== undefined && position >= copy;
      });
    }

    const legacy = devices.filter((device) => !positions.has(device));
    const devList = devListFor(to, msgIds, requester);
    const gone = recipientGone(to);
    return { v: 2, devices, gaps, acked, legacy, purged, ...(devList && { devList }), ...(gone && { gone }) };
  }

  async function askServer(
    to: string,
    msgIds: readonly string[],
    requester: string | null,
  ): Promise<Record<string, unknown> | null> {
    const query = { to, msgIds: msgIds.join(','), from: requester || null };
    const reply = await federation.askHome(to, 'delivery-gaps', { timeoutMs: REQUEST_MS, query });
    return reply?.status === 200 ? reply.data : null;
  }

  return {
    localGaps,
    async deliveryGapsFor(
      to: string,
      msgIds: readonly string[],
      requester: string | null,
    ): Promise<Record<string, unknown>> {
      if (rules.isLocal(to)) return localGaps(to, msgIds, requester);
      const report = await askServer(to, msgIds, requester).catch(() => null);
      // If the recipient's homeserver is silent, no device is reported to lack a message. Otherwise the sender would
      // send all of them again.
      return report ?? { devices: [], gaps: {} };
    },
    /** The list of devices that the user has signed, or null. */
    devManifestOf(userId: string): Record<string, unknown> | null {
      try {
        const manifest: unknown = JSON.parse(store._meta(`devman:${userId}`) ?? 'null');
        return isFields(manifest) ? manifest : null;
      } catch {
        return null;
      }
    },
  };
}

/** An object without inherited fields, since an id from outside may be "__proto__". */
const emptyMap = <T>(): Record<string, T> => Object.create(null);

interface DeviceLabel {
  label: string;
  sub: string;
  kind: 'phone' | 'laptop' | 'computer';
}

function labelOf({ deviceId, info = {} }: DeviceRecord): DeviceLabel {
  const kind = kindOf(deviceId, info.kind);
  const label = info.model || info.host || (kind === 'phone' ? 'Телефон' : 'Компьютер');
  const sub = info.model && info.host ? info.host : '';
  return { label: label.slice(0, MAX_LABEL), sub: sub.slice(0, MAX_LABEL), kind };
}

function kindOf(deviceId: string, kind: string | undefined): DeviceLabel['kind'] {
  if (deviceId.startsWith('mob-') || kind === 'phone' || kind === 'tablet') return 'phone';
  return kind === 'laptop' ? 'laptop' : 'computer';
}
