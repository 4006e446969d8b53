import type { IncomingMessage } from 'node:http';
import type { Dispatcher } from 'undici';
import type { Refused } from '#core/shared/route.ts';
import { service, type Service } from '#core/server/feature.ts';

/** The identity of this install; its id is made once and outlives a lost configuration. */
export interface InstallIdentity {
  _ensureInstallId(): Promise<string>;
  /** Removes what would bring the id back after an erase, as far as it stands outside the data folder. */
  forget(): number;
}
export const installIdentity: Service<InstallIdentity> = service('install identity');

/** Tells whether a request without the launch key carries the ingest token; routes that take pushed data admit it. */
export const _ingestTokenOk: Service<(req: IncomingMessage) => boolean> = service('ingest token check');

export interface Posted {
  status: number;
  body: string;
}

/** Gets requests through the network of a managed work computer: its proxy, and a firewall that inspects TLS. */
export interface WorkNetwork {
  /** The system's proxy, and the address of its automatic configuration; empty where there is none. */
  _sysProxy(): Promise<{ url: string; pac: string }>;
  /** The root certificates that the computer's administrator installed. */
  _systemCaPems(): Promise<string[]>;
  /** The way through that proxy, by those roots; nothing where there are neither. */
  detour(): Promise<Dispatcher | undefined>;
  /**
   * Posts JSON to each address of a service in turn, then by way of the system's proxy and roots. Where none answers, the
   * error gives the network's reason and one thing to do.
   */
  post(purpose: string, addresses: readonly string[], body: object): Promise<(Posted & { ok: true }) | Refused>;
}
export const workNetwork: Service<WorkNetwork> = service('the network of a work computer');
