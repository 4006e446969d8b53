// How the records of an organization's installs keep in step: who gets which, and what travels.
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';

export type OrgWide = 'org';
/** The whole organization, or these installs; nothing is nobody. */
export type Audience = OrgWide | string[] | undefined;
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
  follows: string[];
  /** This install's own reports, who are always followed. */
  team: Team;
  /** By manager. */
  teams: Record<string, Team>;
  hubInst: string;
  /** Fields that only the hub sets. */
  hubFields: string[];
  backupPolicy: 'include' | 'exclude';
  orgShare: 'org' | 'own';
  snapshotAt: string;
  purgedAt: string;
  purgedFrom: string;
  purgedReason: string;
  purgedRecords: number;
}

/** What travels of a change to one record, or to a link between two. */
export type RecordChange = { t: number; aud?: OrgWide | string[] } & (
  | { k: 'rec'; type: string; rid: string; f: Record<string, unknown>; ft: Record<string, number>; def?: Partial<TypeDefinition> }
  | { k: 'del'; type: string; rid: string }
  | { k: 'link' | 'unlink'; a: string; b: string }
) & {
    /** The key under which it waits; one that is handed over to a single install never merges with others. */
    qid?: string;
    /** The install it is handed over to, and whether the record was that install's own. */
    rf?: string;
    own?: boolean;
  };

declare module '#core/shared/records.ts' {
  interface BaseRecord {
    /** Whom an account reaches, by the user's choice: `org`, `none`, or install ids and `circle`. */
    shareWith?: string | string[] | boolean;
    /** The record neither leaves nor takes colleagues' changes. */
    teamSyncOff?: boolean;
  }
}
