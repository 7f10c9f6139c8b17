/** Sets how calls over UDP find this server and the nodes that announce themselves here. */
import { AppError } from '@tarvesk/basics';
import { asText, type Fields } from '@tarvesk/wire';
import { cleanHost, newNodeToken, udpNodeId } from '../calls/index.ts';
import type { AdministrationNeeds } from './needs.ts';

const MODES = ['off', 'auto', 'custom'] as const;

/** Reads a port from a form. Anything that is no port leaves the old one. */
function portOr(value: unknown, before: number): number {
  const port = Math.trunc(Number(value));
  return port >= 1 && port <= 65_535 ? port : before;
}

export function createUdpAdministration({ settings, fleet, now }: AdministrationNeeds) {
  const secondsSince = (time: number): number => Math.floor((now() - time) / 1000);

  /** What administrators see. The nodes' shared token is shown, since they need it to add a node. */
  const view = () => ({
    ...settings.adminCfg.udp,
    autoHost: fleet.knownAutoHost(),
    resolved: fleet.udpClientCfgSync(),
    nodes: fleet
      .udpAliveNodes()
      .map(({ host, rzPort, relayPort, country, version, ip, lastSeen, firstSeen }) => ({
        id: udpNodeId(host, rzPort, relayPort),
        host,
        rzPort,
        relayPort,
        country,
        version,
        ip,
        agoSec: secondsSince(lastSeen),
        upSec: secondsSince(firstSeen),
      })),
  });

  return {
    view,

    change({ rotateToken, removeNode, mode, host, rzPort, relayPort }: Fields) {
      const wanted = MODES.find((name) => name === (asText(mode) || 'auto'));
      if (!wanted) throw new AppError('Режим: off, auto или custom', { status: 400 });
      settings.change(({ udp }) => {
        if (rotateToken) udp.nodeToken = newNodeToken();
        if (mode !== undefined) udp.mode = wanted;
        if (host !== undefined) udp.host = cleanHost(host);
        udp.rzPort = portOr(rzPort, udp.rzPort);
        udp.relayPort = portOr(relayPort, udp.relayPort);
      });
      if (removeNode) fleet.udpNodes.delete(asText(removeNode));
      if (mode !== undefined) fleet.forgetAutoHost();
      return view();
    },
  };
}
