import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { OrgSecurity, Reason } from './policy.ts';
import type { Seat } from './sso.ts';
import type { MemberBackup } from './vault.ts';

/** What the app of a deactivated seat does. */
export type Level = OrgSecurity['offboard'];
export const LEVELS: readonly Level[] = ['release', 'lock', 'purge', 'erase'];
export const LEVEL_TEXT: Readonly<Record<Level, string>> = {
  release: 'Remove the organization’s shared data; the app keeps working by itself',
  lock: 'Lock the app; erase nothing',
  purge: 'Lock the app and remove the organization’s shared data',
  erase: 'Erase everything on that computer, once its backup is in the organization’s storage',
};

/** What the organization's service answers to an install that asks whether its seat was deactivated. */
export interface OffboardAnswer {
  offboard: boolean;
  level?: Level;
  orgName?: string;
  org?: string;
  by?: string;
  /** Comes back with the report. */
  nonce?: string;
}
export type OffboardState = 'locked' | 'purged' | 'waiting-backup' | 'erased';
export interface OffboardMark extends Omit<OffboardAnswer, 'offboard'> {
  level: Level;
  /** Nothing where the seat was released. */
  state?: OffboardState;
  /** Why an erase waits. */
  note?: string;
  /** The backup after which everything may go. */
  backedUp?: string;
}

/** What an erase leaves in the configuration, beside the addresses of the services that must hear of it. */
export interface Wiped {
  /** Why it was asked for, which says who is told. */
  why: 'lost' | 'offboard';
  at: string;
  org: string;
  by: string;
  rows: number;
  files: number;
  /** Google sign-ins that were ended. */
  revoked: number;
  oldId: string;
  nonce: string;
  /** The organization knows of it. */
  acked: boolean;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Stands only while the app acts on a deactivated seat. */
    offboard: OffboardMark;
  }
}

/** The seat was deactivated and the app locked with it: nothing goes out from here by itself any more. */
export function isShutOut({ offboard: mark }: Config): boolean {
  return Boolean(mark?.level) && mark?.level !== 'release';
}

/** The line of the lock screen for a deactivated seat. */
export function reasonFor(config: Config): Reason | undefined {
  const { offboard: mark } = config;
  if (!mark || !isShutOut(config)) return undefined;
  const org = (mark.orgName || mark.org || 'your organization').slice(0, 120);
  const by = mark.by ? ` by ${mark.by.slice(0, 120)}` : '';
  const again = 'If this is a mistake, ask your organization’s admin to reactivate your seat, then press Check again.';
  const note = mark.note ? ` (${mark.note.slice(0, 160)})` : '';
  const how: Partial<Record<OffboardState, string>> = {
    purged: `The data ${org} shared with this computer has been removed. What you made yourself is still here. ${again}`,
    'waiting-backup': `${org} asked for this computer to be erased. That happens only after a backup of it reaches the organization’s storage; nothing has been erased yet${note}. Keep this computer online and zovira open.`,
  };
  return {
    code: 'offboard',
    text: `Your seat in ${org} was deactivated${by}. This app is locked.`,
    how: (mark.state && how[mark.state]) ?? `Nothing on this computer has been erased. ${again}`,
  };
}

export type OffboardChecked = { ok: true; offboard: boolean } | { ok: false; error: string; offboard: boolean };
export interface OffboardStatus {
  ok: true;
  mark: Omit<OffboardMark, 'nonce'> | null;
  /** When an answer came last, in milliseconds; 0 for never. */
  lastCheck: number;
  lastError: string;
  erased: Wiped | null;
}
export const offboardStatus: Route<object, OffboardStatus> = route('GET', '/api/offboard/status');
export const offboardCheck: Route<object, OffboardChecked> = route('POST', '/api/offboard/check');
export const offboardRelease: Route<{ installId: string }, { ok: true; erased?: boolean }> = route('POST', '/api/offboard/release');

/** One rule, as one member meets it. */
export interface Met {
  ok: boolean;
  detail: string;
}
export interface MemberCompliance {
  installId: string;
  name: string;
  email: string;
  signin?: Met;
  disk?: Met;
  applock?: Met;
  backup?: Met;
}
/** What the app of a member said of its computer when it last read the rules. */
export interface Device {
  disk: 'on' | 'off' | 'unknown';
  appLock: boolean;
  at: number;
}
/** What the service knows of one seat; a rule that the organization hasn't set up is left out. */
export interface KnownSeat extends Pick<Seat, 'installId' | 'name' | 'seatEmail'> {
  signin?: Pick<Seat, 'at' | 'validUntil' | 'current'>;
  device?: Device;
  backup?: Pick<MemberBackup, 'at' | 'current'>;
}

export interface Deactivated {
  installId: string;
  name: string;
  email: string;
  level: Level;
  state: OffboardState | '';
  at: number;
  /** Where in the bucket its last backup is. */
  backup?: string;
}
export const complianceMembers: Route<object, { ok: true; members: MemberCompliance[]; deactivated: Deactivated[] }> = route(
  'GET',
  '/api/compliance/members',
);
