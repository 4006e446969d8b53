import type { Config } from '#core/shared/config.ts';
import { route, type Refused, type Route } from '#core/shared/route.ts';

/** What this computer must have before the app serves any data. */
export interface PolicySwitches {
  requireDiskEncryption: boolean;
  requireAppLock: boolean;
  /** A disk whose state can't be read counts as not encrypted. */
  strictDiskCheck: boolean;
}
export const switchKeys: readonly (keyof PolicySwitches)[] = ['requireDiskEncryption', 'requireAppLock', 'strictDiskCheck'];

/** What an organization asks of the computer of every member. */
export interface OrgSecurity {
  requireDiskEncryption: boolean;
  requireAppLock: boolean;
  blockExports: boolean;
  /** What the app of a deactivated seat does. */
  offboard: 'release' | 'lock' | 'purge' | 'erase';
}
const levels: readonly string[] = ['release', 'lock', 'purge', 'erase'];

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** This computer's own choice, where IT made none. */
    policy: Partial<PolicySwitches>;
  }
}

/** The organization's device rules, as they were last read. */
export function orgSecurityOf({ orgSec }: Config): OrgSecurity {
  const { requireDiskEncryption, requireAppLock, blockExports, offboard } = Object(orgSec?.['security']) as Partial<
    Record<keyof OrgSecurity, unknown>
  >;
  return {
    requireDiskEncryption: requireDiskEncryption === true,
    requireAppLock: requireAppLock === true,
    blockExports: blockExports === true,
    offboard: levels.includes(String(offboard)) ? (offboard as OrgSecurity['offboard']) : 'release',
  };
}

export interface EffectivePolicy extends PolicySwitches {
  /** `managed` where IT left a file on this computer. */
  source: 'managed' | 'settings' | 'none';
  files?: string[];
  machineWide?: boolean;
  /** A file that is there could not be used. */
  broken?: true;
  /** What the organization itself asks for. */
  org: { requireDiskEncryption: boolean; requireAppLock: boolean };
}

export interface DiskState {
  state: 'on' | 'off' | 'unknown';
  /** What the operating system answered. */
  detail: string;
}

/** Something that is missing, and how to put it right. */
export interface Reason {
  code: string;
  text: string;
  how: string;
}

export interface PolicyStatus {
  ok: true;
  policy: EffectivePolicy;
  disk: DiskState;
  appLock: { set: boolean; locked: boolean };
  blocked: boolean;
  reasons: Reason[];
  /** The file that manages it, or empty. */
  managedPath: string;
}

/** The answer to every request for data, while the policy is not met. */
export interface Gated extends Refused {
  policy: true;
  reasons: Reason[];
}

/** Who asks for what a reason says is missing, and where IT's rules could not all be read. The other reasons name the organization. */
export function askedBy({ policy: { org, source }, managedPath }: PolicyStatus, code: string): string {
  if (code !== 'disk' && code !== 'applock') return '';
  if (code === 'disk' ? org.requireDiskEncryption : org.requireAppLock) return 'Your organization asks for it.';
  return source === 'managed'
    ? `Your administrator asks for it, in ${managedPath}.`
    : 'This rule was set on this computer, in Settings → Security.';
}

export function unreadRules({ policy: { broken, files = [] } }: PolicyStatus): string {
  return broken ? `What your administrator left here could not all be read: ${files.join(', ')}.` : '';
}

export const policyStatus: Route<{ recheck?: string }, PolicyStatus> = route('GET', '/api/policy/status');
export const setPolicy: Route<Partial<PolicySwitches>, PolicyStatus> = route('POST', '/api/policy/set');
