// How the records of an organization's installs keep in step: who gets which, and what travels.
import type { BaseRecord } from '#core/shared/records.ts';
import type { FieldDef } from '#book/records/shared/column-registry.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { Organization } from '#team/organization/shared/organization.ts';

/** The whole organization, or these installs; nothing is nobody. */
export type Audience = 'org' | string[] | undefined;
/** A manager's reports; `*` is everyone. */
export type Team = '*' | string[];

/** The settings of record sync, as the configuration keeps them. */
export interface RecSync {
  /** Records go out unless they are kept private; else only what is shared by hand. */
  enabled: boolean;
  /** This computer is an IT administrator's: it takes no part. */
  it: boolean;
  /** The types that never leave, or are not taken in, are false. */
  send: Record<string, boolean>;
  recv: Record<string, boolean>;
  /** Whom a record reaches that has no audience of its own. */
  defaultAud: 'org' | 'circle' | 'none';
  circle: string[];
  /** Whose changes are applied as they come; everyone's when absent. */
  follows: string[] | undefined;
  /** This install's own reports, who are always followed. */
  team: Team | undefined;
  /** By manager. */
  teams: Record<string, Team>;
  /** What the organization is called. */
  orgName: string;
  hubInst: string;
  /** Fields that only the hub sets. */
  hubFields: string[];
  backupPolicy: 'include' | 'exclude';
  orgShare: 'org' | 'own';
  snapshotAt: string;
  /** Why the organization's records are being erased; it stands until all are gone. */
  leaving: string;
  purgedAt: string;
  purgedFrom: string;
  purgedReason: string;
  purgedRecords: number;
}

interface Sent {
  t: number;
  aud: 'org' | string[];
  /** The key under which it waits; one that is handed over to a single install never merges with others. */
  qid?: string | undefined;
  /** The install it is handed over to, and whether the record was the lost install's own. */
  rf?: string | undefined;
  own?: boolean | undefined;
  /** Whose change is passed on: they have it. */
  of?: string | undefined;
}
export interface FieldsChange extends Sent {
  k: 'rec';
  type: string;
  rid: string;
  f: Record<string, unknown>;
  /** When each field was written, in milliseconds. One that has no value in `f` was taken off the record. */
  ft: Record<string, number>;
  /** What another install needs to know of a type that it may not have. */
  def?: Partial<TypeDefinition> | undefined;
  /** What is known of the fields in `f` that the user added to a built-in type. */
  fieldDefs?: { [field: string]: FieldDef } | undefined;
  /** Whose record it is, where another install passes it on. */
  by?: string | undefined;
}
export interface Deletion extends Sent {
  k: 'del';
  type: string;
  rid: string;
  /** The record that it was merged into. */
  into?: string | undefined;
  /** It was erased: no backup brings it back. */
  erased?: boolean | undefined;
  /** Nobody had asked for that, so it stays where it was changed since. */
  unlessChanged?: boolean | undefined;
}
export interface LinkMove extends Sent {
  k: 'link' | 'unlink';
  a: string;
  b: string;
}
/** What travels of a change to one record, or to a link between two. */
export type RecordChange = FieldsChange | Deletion | LinkMove;

/** A change that has not left yet. */
export interface Waiting extends BaseRecord {
  change: RecordChange;
}
/** When each field of a record was written, here or elsewhere; `id` is its type, a colon and its id. */
export interface Clock extends BaseRecord {
  f: Record<string, number>;
  /** Of a list whose last entry is the user's own: how new a colleague's can be that they knew as they wrote it. */
  seen?: Record<string, number> | undefined;
  deletedAt?: number | undefined;
  /** The record that it was deleted or parted under, by type and id, where not everybody was told; or that it was left without. */
  under?: string | undefined;
  /** Somebody asked for it to be erased: nothing that a colleague still writes brings it back. */
  erased?: boolean | undefined;
  /** The record that makes way once this one is back: two colleagues merged them, each into the other. */
  instead?: string | undefined;
  /** Whom a colleague’s account came to. */
  aud?: Audience;
}

/** A colleague's change that waits until the user takes the account it belongs to. */
export interface Hold extends BaseRecord {
  /** The account's type, a colon and its id; empty for a link. */
  root: string;
  rk: string;
  from: string;
  t: number;
  k: RecordChange['k'];
  at: string;
  /** The change as JSON text. */
  ev: string;
  a?: string;
  b?: string;
}
/** An account that a colleague offers; its id is the `root` of what is held for it. */
export interface Offer extends BaseRecord {
  status: 'offered' | 'ignored' | 'accepted';
  from: string;
  type: string;
  rid: string;
  at: string;
  lastAt: string;
  label: string;
  ignoredAt?: string | undefined;
  acceptedAt?: string;
}

/** Something worth telling of what sync did. */
export interface SyncLogRow extends BaseRecord {
  at: string;
  kind: 'offer' | 'error' | 'share' | 'policy';
  text: string;
  root?: string;
  err?: boolean;
  n?: number;
}
/** How far a stream was read, or when something last ran. */
export interface SyncState extends BaseRecord {
  key?: string;
  at: string;
  reason?: string;
  /** The types of which nothing was taken in, or `all`: once that changes, the stream is read again. */
  closed?: string[];
  /** The records that reach fewer people than they did, and since when. */
  narrowed?: Record<string, string>;
  /** The members of the organization that `key` names, as they were last read. */
  members?: Organization['members'];
}

/** The reason that stands at what goes from an install with its membership: nobody deleted it. */
export const leftOrganization = 'left-organization';

/** An opt-out that a colleague recorded; its id is the hash of the address. */
export interface OrgStop extends BaseRecord {
  status: string;
  t: number;
  /** When the person was allowed again. */
  allowedAt?: number | undefined;
}

declare module '#core/shared/records.ts' {
  interface BaseRecord {
    /** Whom an account reaches, by the user's choice: `org`, `none`, or install ids and `circle`. */
    shareWith?: string | string[] | boolean;
    /** The record neither leaves nor takes colleagues' changes. */
    teamSyncOff?: boolean;
  }
  interface RecordTypes {
    rec_outbox: Waiting;
    rec_clock: Clock;
    rec_hold: Hold;
    rec_offer: Offer;
    sync_log: SyncLogRow;
    sync_state: SyncState;
    org_stop: OrgStop;
  }
}
