import { route, type Route } from '#core/shared/route.ts';

/** What IT wrote into `managed.json`, as far as it counts. */
export interface ManagedFile {
  orgId: string;
  orgName: string;
  emailDomain: string;
  /** A team invite or a pairing string. */
  invite: string;
  joinCode: string;
  sso: { issuer: string; clientId: string } | null;
}

/** The organization that IT bound this computer to. */
export interface Binding extends Pick<ManagedFile, 'orgId' | 'orgName' | 'emailDomain'> {
  machineWide: boolean;
  path: string;
}
export interface Applied {
  /** `unverified` where only the user's address is missing. */
  state: 'joined' | 'waiting' | 'other' | 'bound' | 'unverified' | 'failed';
  /** A sentence for the screen. */
  note: string;
  at: string;
  /** The invite that was used, so that it is not used twice. */
  used?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    managed: Binding;
    managedApplied: Applied;
  }
}

export interface ManagedStatus extends Binding, Omit<Applied, 'state' | 'used'> {
  ok: true;
  managed: boolean;
  state: Applied['state'] | '';
  error: string;
  lookedIn: string[];
}
export const managedStatus: Route<object, ManagedStatus> = route('GET', '/api/managed/status');
export const applyManaged: Route<object, ManagedStatus> = route('POST', '/api/managed/apply');
