import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Plan, PlanEdits, SyncFieldType } from './plan.ts';

export type Values = Record<string, unknown>;
/** By source field, why it did not go out. */
export type Notes = Record<string, string>;
/** Whose value stays when a field changed on both sides. */
export type Authority = 'source' | 'local';

/** How often a system is read again, in minutes. */
export const pullEvery = { manual: 0, '15m': 15, hourly: 60, daily: 1440 } as const;
export type PullEvery = keyof typeof pullEvery;

/** A record of the app and one of another system that are the same. */
export interface Pair {
  system: string;
  object: string;
  extId: string;
  ztype: string;
  zid: string;
}
export interface SyncLink extends BaseRecord, Pair {
  /** By the app's keys, the last values known to be the same on both sides. */
  vals: Values;
  /** How the other system tells such a value, where that is not how the app stores it. */
  readsAs?: Values;
  /** By source field, the record that it was last linked to. */
  refs?: Record<string, string>;
  syncedAt: string;
  /** Its record went with a membership in an organization, so the other system's own may come in anew. */
  hasLeft?: boolean;
}

/** The changes that wait to be sent to one record. */
export interface OutboxRow extends BaseRecord, Pair {
  /** By the other system's names. */
  fields: Values;
  /** By the app's keys: every changed field, carried or not. */
  values: Values;
  status: 'pending' | 'sent' | 'failed';
  tries: number;
  at: string;
  nextAt: number;
  sentAt?: string;
  error?: string;
  /** What the other system could not take, until it goes out after all. */
  unsent?: Notes;
  /** Set while there is any. */
  unsentAt?: string;
}

/** How one object comes over. All is by source field, but `authority`, which is by the app's key. */
export interface ObjectMap {
  ztype: string;
  fields: Record<string, string>;
  types: Record<string, SyncFieldType>;
  authority: Record<string, Authority>;
  /** The object that each reference points to. */
  references: Record<string, string>;
  /** What the user left out; the next dry run remembers it. */
  skipped: string[];
}
export interface SyncMap extends BaseRecord {
  objects: Record<string, ObjectMap>;
  push?: boolean;
  pull?: PullEvery;
  pulledAt?: number;
  /** The labels of fields that the system got since the last import: they don't come over before the next. */
  added?: string[] | undefined;
  /** Since when the system can't be reached or lets nobody in. */
  stuckSince?: number | undefined;
}

/** An account there that is a partner here, whatever either is called by now. Its id is that of the link that it would have. */
export interface SyncPartner extends BaseRecord {
  partnerId: string;
}

export interface Conflict extends BaseRecord {
  at: string;
  ztype: string;
  zid: string;
  field: string;
  ours: unknown;
  theirs: unknown;
  kept: Authority;
}

export interface RunSummary {
  created: number;
  matched: number;
  updated: number;
  linked: number;
  fieldsMade: number;
  typesMade: string[];
  conflicts: number;
  errors: string[];
}
export interface PushCounts {
  sent: number;
  failed: number;
  retry: number;
}
export interface SyncRun extends BaseRecord, Partial<RunSummary>, Partial<PushCounts> {
  kind: 'import' | 'pull' | 'push';
  at: string;
  system?: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    sync_plan: BaseRecord & Plan;
    sync_link: SyncLink;
    sync_partner: SyncPartner;
    sync_outbox: OutboxRow;
    sync_conflict: Conflict;
    sync_run: SyncRun;
    sync_map: SyncMap;
  }
}
declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** Another CRM has been out of reach for long, or is back: then there is no `trouble`. */
    crm_reach: { system: string; trouble: string };
  }
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Offers a small invented CRM, to try the wizard on. */
    syncSample: boolean;
    dynOrgUrl: string;
    dynOrgName: string;
  }
}

/** A system that the wizard offers. */
export interface KnownSystem {
  id: string;
  label: string;
  hint: string;
  connected: boolean;
  ready: boolean;
  /** Set for the system that is connected within the wizard, with the four that follow. */
  connect?: 'dynamics';
  signedIn?: boolean;
  account?: string;
  orgUrl?: string;
  orgName?: string;
  prefs?: { push: boolean; pull: PullEvery };
}
export interface SyncStatus {
  systems: { id: string; label: string; hint: string; push: boolean; linked: number }[];
  outbox: Partial<Record<OutboxRow['status'], number>>;
  /** The newest first. */
  conflicts: Conflict[];
  runs: SyncRun[];
  /** What keeps changes from going out or coming in now, in the systems' own words. */
  troubles: string[];
}

export const syncStatus: Route<object, SyncStatus & { ok: true; known: KnownSystem[] }> = route('GET', '/api/sync/status');
/** Changes nothing on either side. */
export const syncPlan: Route<{ system: string }, { ok: true; plan: Plan }> = route('POST', '/api/sync/plan');
export const syncApply: Route<{ planId: string; edits?: PlanEdits }, { ok: true; run: RunSummary }> = route('POST', '/api/sync/apply');
export const syncPrefs: Route<{ system: string; push: boolean; pull: PullEvery }, { ok: true }> = route('POST', '/api/sync/prefs');

export interface Environment {
  name: string;
  url: string;
}
export const dynamicsStatus: Route<object, { signedIn: boolean }> = route('GET', '/api/dynamics/status');
export const dynamicsEnvironments: Route<object, { ok: true; environments: Environment[] }> = route('GET', '/api/dynamics/environments');
/** An empty address forgets the one that was picked. */
export const dynamicsEnvironment: Route<Environment, { ok: true }> = route('POST', '/api/dynamics/environment');
export const dynamicsSignOut: Route<object, { ok: true }> = route('POST', '/api/dynamics/sign-out');
