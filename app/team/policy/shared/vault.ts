import { route, type Route } from '#core/shared/route.ts';

/** Where an organization keeps the backups of its members' computers, and by which rules. */
export interface VaultRules {
  required: boolean;
  /** Between two backups of one computer. */
  everyHours: number;
  /** `block` stops the snapshots that a computer keeps for itself. */
  localBackups: 'allow' | 'block';
}
/** What the organization's service keeps and hands to its members. It can't open the bucket's settings. */
export interface SentVault extends VaultRules {
  /** Every backup is sealed to this key; only the recovery key opens one. */
  publicKey: string;
  /** The settings of the bucket, sealed with the organization's key. */
  s3: string;
}
export interface VaultPolicy extends SentVault {
  /** What people compare as the "Key check". */
  fingerprint: string;
}
/** The last backup of this computer, and the failure after it, if there was one. */
export interface LastBackup {
  at?: string;
  bytes?: number;
  key?: string;
  error: string;
  errorAt?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    orgVault: VaultPolicy;
    vaultLast: LastBackup;
  }
}

/** A bucket at AWS S3, or at a store of the same kind with an address of its own. */
export interface Bucket {
  bucket: string;
  region: string;
  accessKeyId: string;
  secretAccessKey: string;
  sessionToken: string;
  endpoint: string;
  /** The folder inside the bucket. */
  prefix: string;
}

/** What a sealed backup says of itself to whoever has no key. */
export interface BackupMeta {
  org?: string;
  installId?: string;
  name?: string;
  email?: string;
  at?: string;
  snapshotBytes?: number;
  app?: string;
}

export interface VaultStatus {
  ok: true;
  inOrg: boolean;
  canEdit: boolean;
  running: boolean;
  pendingSetup: boolean;
  configured: boolean;
  required: boolean;
  everyHours: number;
  localBlocked: boolean;
  fingerprint: string;
  lastAt: string;
  lastBytes: number;
  lastError: string;
  due: boolean;
  /** This computer can open the organization's backups. */
  hasKey: boolean;
}
export interface NewRecoveryKey {
  ok: true;
  recoveryKey: string;
  fingerprint: string;
  /** What has to be read before anything else. */
  must: string;
}
export interface BackedUp {
  ok: true;
  at: string;
  bytes: number;
  key: string;
}
export interface MemberBackup {
  name: string;
  seatEmail: string;
  installId: string;
  hub: boolean;
  /** In milliseconds; absent where there is none. */
  at?: number;
  bytes?: number;
  key?: string;
  current: boolean;
}

type ChosenRules = Partial<VaultRules> & { s3?: Partial<Bucket> };
export type SetupConfirmed = ChosenRules & { typed: string; understood: boolean; rekey?: boolean };

export const vaultStatus: Route<object, VaultStatus> = route('GET', '/api/vault/status');
export const vaultSetupBegin: Route<object, NewRecoveryKey> = route('POST', '/api/vault/setup-begin');
export const vaultSetupConfirm: Route<SetupConfirmed, VaultStatus> = route('POST', '/api/vault/setup-confirm');
export const vaultSettings: Route<ChosenRules, VaultStatus> = route('POST', '/api/vault/settings');
export const vaultImportKey: Route<{ code: string }, VaultStatus> = route('POST', '/api/vault/import-key');
export const vaultRun: Route<object, BackedUp> = route('POST', '/api/vault/run');
export const vaultMembers: Route<object, { ok: true; members: MemberBackup[] }> = route('GET', '/api/vault/members');
export const vaultOpenBackup: Route<{ path: string }, { ok: true; out: string; meta: BackupMeta }> = route(
  'POST',
  '/api/vault/open-backup',
);
