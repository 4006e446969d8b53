import type { BaseRecord } from '#core/shared/records.ts';

export interface Mention {
  type?: string;
  id: string;
  label?: string;
}

export interface TaggedContact {
  id: string;
  name?: string;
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
  /** Of an answer by an AI: the prompt it was given. */
  promptName?: string;
  noteType?: string;
  channel?: string;
  reason?: string;
  /** `entity-note` when it was written on the record page, whose notes the classic pane never shows. */
  origin?: string;
  source?: string;
  url?: string;
  mentions?: (Mention | string)[];
  /** In place of `mentions` on older notes: people, or their names alone. */
  taggedContacts?: (TaggedContact | string)[];
  opportunityName?: string;
  /** Who sent it by a form or a page of ours; nobody here wrote it. */
  sentBy?: string;
  /** Written by the system and not by a person. */
  system?: boolean;
  imported?: boolean;
  /** When it was moved to the partner that it names. */
  refiledAt?: string;
  isTranscript?: boolean;
  /** Of a transcript: the names of those who spoke. */
  speakers?: (string | { name?: string })[];
  /** The call that it tells of, and the meeting on whose row it shows. */
  transcriptId?: string;
  activityId?: string;
  activityType?: string;
  /** Kept to the team. */
  internal?: boolean;
  /** The shared accounts that it was put into, and whether there is one. */
  sharedRoomIds?: string[];
  sharedToRoom?: boolean;
  /** Set by hand; else the tone is read from the text, and the scope from its words. */
  toneOverride?: 'positive' | 'negative' | 'neutral';
  scopeOverride?: 'internal' | 'external';
  editedAt?: string;
  /** The text before the last edit; an undo puts it back. */
  previousText?: string;
  aiEvaluation?: string;
  aiHighlights?: unknown[];
  /** Those of the highlights that speak against a deal. */
  aiObjections?: unknown[];
  aiNextSteps?: unknown[];
  /** What the customer said they would do. */
  aiCustomerActions?: unknown[];
  aiOpenPricing?: string;
  /** What of a long transcript the evaluation read. */
  aiRead?: string;
}

/** A note that bears one of these was written by the app, an AI, an import, the reader of a page or a colleague, and not by the user. */
export const notByUser = ['system', 'promptName', 'imported', 'sentBy', 'readerName', 'syncedFromInstall'] as const;

/** Older notes keep their words under other names. */
export function textOf({ text, content, body }: Pick<Note, 'text' | 'content' | 'body'>): string {
  return text || content || body || '';
}

/** Whether a note is for the user's own side alone, by what they chose for it; its words don't count here. */
export function isKeptToTeam({ internal, scopeOverride, noteType = '' }: Partial<Note>): boolean {
  return scopeOverride ? scopeOverride === 'internal' : Boolean(internal) || /^internal/i.test(noteType);
}

/** The records that a note names, whichever way it was saved; a plain name has no id. */
export function mentionsOf({ mentions, taggedContacts }: Pick<Note, 'mentions' | 'taggedContacts'>): Partial<Mention>[] {
  if (mentions?.length) return mentions.map((mention) => (typeof mention === 'string' ? { label: mention } : mention));
  return (taggedContacts ?? []).map((tag) =>
    typeof tag === 'string' ? { label: tag } : { type: 'contact', id: tag.id, label: tag.name ?? '' },
  );
}

/** The people among them, each once. */
export function taggedPeople(note: Pick<Note, 'mentions' | 'taggedContacts'>): string[] {
  return [...new Set(mentionsOf(note).flatMap(({ id, type = 'contact' }) => (id && type === 'contact' ? [id] : [])))];
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    note: Note;
  }
}
