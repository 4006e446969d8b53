// What each install tells its organization of the day's work.
import type { BaseRecord } from '#core/shared/records.ts';

export type EntryKind =
  | 'email_out'
  | 'call_summary'
  | 'note'
  | 'contact_new'
  | 'opp_new'
  | 'stage_change'
  | 'stop_signal'
  | 'note_retract'
  | 'activity'
  | 'lead_new'
  | 'lead_converted'
  | 'call_booked';

/** What an entry is about, as far as its kind names it. */
export interface EntryAbout {
  type?: string;
  email?: string;
  name?: string;
  company?: string;
}

/** An event of the team, as it was opened. */
export interface TeamEntry extends BaseRecord {
  /** The install's id, a colon and its running number. */
  eid: string;
  installId: string;
  authorEmail: string;
  /** One of `EntryKind`, or of a newer version's. */
  kind: string;
  entityRef: EntryAbout;
  payload: Record<string, unknown>;
  /** In milliseconds. */
  t: number;
  /** `work`, as only that is sent. */
  side?: string;
  /** The account's name in lower case, by which the feed is searched. */
  account?: string;
}

/** Stands in `pushedAt` of what is never sent. */
export const keptHere = 'kept here';

/** An entry of this install's own. */
export interface JournalEntry extends TeamEntry {
  seq: number;
  /** Empty until it was sent. */
  pushedAt: string;
  companyId: string;
  /** The record it tells of, which stays here. */
  about?: string;
}

/** The entries that hold: no note that was withdrawn since, and nothing but work. */
export function standing(entries: readonly TeamEntry[]): TeamEntry[] {
  const gone = new Set(entries.flatMap(({ kind, payload }) => (kind === 'note_retract' ? [payload['eids']].flat() : [])));
  return entries.filter(({ eid, payload, side }) => !gone.has(eid) && !payload['isReplaced'] && (!side || side === 'work'));
}

/** When it happened: much is written down only days later. */
export function happenedAt({ t, payload }: Pick<TeamEntry, 't' | 'payload'>): number {
  const at = Number(payload['at']);
  return at > 0 && at < t ? at : t;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    journal: JournalEntry;
    /** The team feed: what colleagues journalled. */
    corp_journal: TeamEntry;
  }
}
