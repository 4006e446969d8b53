import type { BaseRecord } from '#core/shared/records.ts';

export interface Mention {
  type?: string;
  id: string;
  label?: string;
}

export interface Note extends BaseRecord {
  cardId?: string;
  /** The record the note is filed on. */
  entityType?: string;
  entityId?: string;
  /** The account it belongs to, so that everything about an account finds it. */
  companyId?: string;
  contactId?: string;
  opportunityId?: string;
  contactEmail?: string;
  contactName?: string;
  title?: string;
  text?: string;
  /** Older names of the text. */
  body?: string;
  content?: string;
  date?: string;
  meetingDate?: string;
  kind?: string;
  noteType?: string;
  channel?: string;
  reason?: string;
  /** `entity-note` when it was written on the record page, whose notes the classic pane never shows. */
  origin?: string;
  source?: string;
  url?: string;
  mentions?: Mention[];
  /** Written by the system and not by a person. */
  system?: boolean;
  imported?: boolean;
  /** When it was moved to the partner that it names. */
  refiledAt?: string;
  isTranscript?: boolean;
  /** Kept to the team. */
  internal?: boolean;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    note: Note;
  }
}
