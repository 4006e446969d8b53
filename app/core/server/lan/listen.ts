import type { Server } from 'node:http';
import { connect, createServer, type Server as Listener } from 'node:net';
import { networkInterfaces } from 'node:os';
import type { App } from '../app.ts';
import { parseAddress } from '../outbound/address.ts';
import type { LanDoor } from './door.ts';

const checkMs = 5000;
const flushMs = 60_000;
const selfTestMs = 1500;

/** VPNs and virtual machines have networks of their own, which no phone is on. */
const isVirtual = (name: string): boolean =>
  /^(?:utun|tun|tap|ppp|wg|docker|br-|bridge|virbr|vmnet|zt)|veth|virtual|vmware|tailscale|vpn/i.test(name);

/** This computer's addresses on private networks; first those where a phone may be. */
export function privateAddresses(networks: ReturnType<typeof networkInterfaces> = networkInterfaces()): string[] {
  const names = Object.keys(networks).toSorted((one, other) => Number(isVirtual(one)) - Number(isVirtual(other)));
  return names
    .flatMap((name) => networks[name] ?? [])
    .filter(({ family, address }) => family === 'IPv4' && parseAddress(address)?.range() === 'private')
    .map(({ address }) => address);
}

/**
 * Takes connections on the private addresses while LAN sync is on, and follows the computer from network to network.
 * Gives what opens and closes listeners as things have changed.
 */
export function listenOnLan(app: App, door: LanDoor, server: Server, addresses: () => string[] = privateAddresses): () => void {
  const listeners = new Map<string, Listener>();
  /** Addresses that could not be taken yet: each is told once. */
  const refused = new Set<string>();
  const drop = (address: string): void => {
    listeners.get(address)?.close();
    listeners.delete(address);
  };
  const open = (address: string): void => {
    const listener = createServer((socket) => server.emit('connection', socket));
    listeners.set(address, listener);
    // A server that is just ending may still hold the address: the next look tries again.
    listener.on('error', (error) => {
      if (!refused.has(address)) app.log(`[lan] can't be reached at ${address}: ${error.message}`);
      refused.add(address);
      if (listeners.get(address) === listener) drop(address);
    });
    listener.listen(app.port, address, () => {
      refused.delete(address);
      app.log(`[lan] paired phones reach this computer at http://${address}:${app.port}/m`);
    });
  };
  const align = (): void => {
    const wanted = new Set(door.enabled() ? addresses() : []);
    for (const address of listeners.keys()) if (!wanted.has(address)) drop(address);
    for (const address of wanted) if (!listeners.has(address)) open(address);
  };
  align();
  app.config.onSave(align);
  app.every('the LAN door', checkMs, align);
  app.every('the last uses of paired phones', flushMs, door._lanFlushSeen);
  server.on('close', () => [...listeners.keys()].forEach(drop));
  return align;
}

export interface Reachable {
  /** Null when there is nothing to test. */
  reachable: boolean | null;
  reason: string;
}

/** A firewall can drop what arrives while the server still listens: only a connection to the own address tells. */
export function _lanSelfTest(port: number, address: string): Promise<Reachable> {
  if (!address) return Promise.resolve({ reachable: null, reason: 'no private address on this machine' });
  return new Promise((done) => {
    const socket = connect({ port, host: address, family: 4, timeout: selfTestMs });
    const settle = (reachable: boolean, reason: string): void => {
      socket.destroy();
      done({ reachable, reason });
    };
    socket.on('connect', () => settle(true, ''));
    socket.on('timeout', () => settle(false, 'timed out'));
    socket.on('error', (error: NodeJS.ErrnoException) => settle(false, error.code ?? 'refused'));
  });
}
