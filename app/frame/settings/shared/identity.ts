import { route, type Route } from '#core/shared/route.ts';

/** This install, and who uses it. */
export interface Identity {
  userEmail: string;
  userName: string;
  /** The address was confirmed by a mailed code. */
  verified: boolean;
  installId: string;
  orgName: string;
  orgDomain: string;
  orgId: string;
  appVersion: string;
}
export const identity: Route<object, Identity> = route('GET', '/api/identity');

/** The server ends and is started again, where something is there to start it. */
export const restartRoute: Route<object, { ok: true }> = route('POST', '/api/restart');
