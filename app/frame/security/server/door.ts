import type { IncomingMessage } from 'node:http';
import { service, type Service } from '#core/server/feature.ts';

/** The identity of this install; its id is made once and outlives a lost configuration. */
export interface InstallIdentity {
  _ensureInstallId(): Promise<string>;
}
export const installIdentity: Service<InstallIdentity> = service('install identity');

/** Tells whether a request without the launch key carries the ingest token; routes that take pushed data admit it. */
export const _ingestTokenOk: Service<(req: IncomingMessage) => boolean> = service('ingest token check');
