import { route, type Route } from './route.ts';

/** `packaged` tells whether the desktop shell runs this server, `noTray` that it has no icon by the clock, `clock` which time it keeps. */
export const version: Route<object, { version: string; packaged: boolean; noTray?: true; clock: string }> = route('GET', '/api/version');

export interface Identity {
  ok: true;
  name: 'zovira';
  version: string;
  pid: number;
  dbPath: string;
  /** The data folder that the environment names; empty when it names none. */
  zoviraDataDirEnv: string;
}
export const whoami: Route<object, Identity> = route('GET', '/api/whoami');

/** Makes an address that lets one browser on this computer in: good once, for ten minutes. */
export const mintOpenAddress: Route<object, { ok: true; address: string }> = route('POST', '/open');
export const openWindow: Route<{ token: string }, void> = route('GET', '/open/:token');
