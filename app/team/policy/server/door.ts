import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Refused } from '#core/shared/route.ts';
import type { OffboardAnswer, OffboardChecked, Wiped } from '../shared/leaving.ts';
import type { Gated, OrgSecurity, PolicyStatus, Reason } from '../shared/policy.ts';
import type { BackedUp, VaultStatus } from '../shared/vault.ts';

export { fingerprint, openFile, parseRecovery, publicOf, readHeader, recoveryCode, sealFile } from './vault/crypto.ts';
export { packed, unpacked } from './lost/packed.ts';
export { okConfig, putFile, putText } from './vault/s3-put.ts';

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** Why the app may not serve data now, beside the disk and the App Lock. Asked at each request, so it only looks at what it knows. */
    policyReasons?(app: App): Reason[];
    /** What a feature passes on to the computer that replaces a lost one, in the order of the features. */
    handOver?: HandOver[];
  }
}

/** What became of one thing that a lost computer left: taken, here before, or to be tried again once more records have come. */
export type Taken = 'took' | 'have' | 'wait';
export interface Inheritance {
  /** The lost install. */
  from: string;
  /** When this was first tried, in milliseconds. */
  firstAt: number;
  /** How many live pages this computer has that it took over from nobody. */
  ownPages: number;
}
export interface HandOver {
  /** Names what is kept; no two features may share one. */
  kind: string;
  /** What another computer needs to carry on here, such as the token of each live page. It leaves sealed for the organization. */
  keep(app: App): string[] | Promise<string[]>;
  take(app: App, kept: string, inheritance: Inheritance): Promise<Taken>;
  ownPages?(app: App): number;
}

export interface Policy {
  /** Waits for the disk check where it is due, or when forced. */
  status(force?: boolean): Promise<PolicyStatus>;
  /** Nothing when a request for this path may go on. Only the first answers wait for the disk check. */
  gate(pathname: string): Gated | undefined | Promise<Gated | undefined>;
}
export const policy: Service<Policy> = service('the security policy');

/** What the organization asks of this computer. */
export const orgSecurity: Service<() => OrgSecurity> = service('the organization’s device rules');

/** The sealed backups in the storage of the organization. */
export interface OrgVault {
  status(): VaultStatus;
  /** Takes in the organization's policy as it was read; true when that changed something. */
  keep(policy: unknown): Promise<boolean>;
  /** Backs this computer up now. With its files where nothing of it will be left. */
  run(reason: string, options?: { withFiles?: boolean }): Promise<BackedUp | Refused>;
  localBlocked(): boolean;
}
export const orgVault: Service<OrgVault> = service('the organization’s backups');

/** Why this computer is to be erased, as the organization's service said it. */
export interface EraseOrder extends Omit<OffboardAnswer, 'offboard'> {
  why: Wiped['why'];
}
export interface InstallErase {
  /**
   * Takes away everything that zovira keeps on this computer, for good: records, files, sign-ins and settings. It knows no
   * folder but the running app's own. Nothing is marked as erased unless all of it went, so a failed one can run again.
   */
  erase(order: EraseOrder): Promise<{ ok: true; wipe: true; wiped: Wiped } | Refused>;
  /** The erase of this run; every request for data is refused from then on. */
  wiped(): Wiped | undefined;
  isErasing(): boolean;
  lastError(): string;
  /** Tells the organization of an erase of which it has not heard yet, also one before the last start. */
  tell(): Promise<void>;
}
export const installErase: Service<InstallErase> = service('the erase of this computer');

export interface Offboard {
  check(why: string): Promise<OffboardChecked>;
  /** Acts on what another check's answer says in `offboard`; asks by itself where it says nothing of it. */
  seen(answer: { offboard?: unknown }, why: string): Promise<OffboardChecked>;
}
export const offboard: Service<Offboard> = service('offboarding');
