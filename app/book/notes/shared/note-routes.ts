import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Refused, type Route } from '#core/shared/route.ts';
import type { Mention, Note } from './note.ts';

interface Done {
  ok: true;
}

/** What is absent stays as it is. */
export interface NoteEdit {
  id: string;
  text?: string | undefined;
  /** `note` for a plain one. */
  noteType?: string | undefined;
  isTranscript?: boolean | undefined;
  /** A day or a time; empty to leave it. */
  date?: string | undefined;
  /** What the note said when it was typed over. */
  was?: string | undefined;
}
export type EditedNote = Pick<Note, 'text' | 'noteType' | 'isTranscript' | 'date' | 'editedAt'> & { canUndo: boolean };
/** Somebody else changed the text that was typed over: what it says now, to be read before it is replaced. */
export interface ChangedMeanwhile extends Refused {
  text: string;
}
export const editNote: Route<NoteEdit, (Done & { note: EditedNote }) | ChangedMeanwhile> = route('POST', '/api/note-edit');
/** Puts the text back that the last edit replaced; there is one step and no more. */
export const undoNoteEdit: Route<{ id: string }, Done & { note: Note }> = route('POST', '/api/note-edit-undo');
export const deleteNote: Route<{ noteId: string }, Done> = route('POST', '/api/note-delete');

export type Tone = NonNullable<Note['toneOverride']>;
export type Scope = NonNullable<Note['scopeOverride']>;
/** `auto` takes away what was set by hand. */
export interface NoteMeta {
  noteId: string;
  toneOverride?: Tone | 'auto' | undefined;
  scopeOverride?: Scope | 'auto' | undefined;
}
export const setNoteMeta: Route<NoteMeta, Done> = route('POST', '/api/note-meta');

export interface Relation {
  id: string;
  /** The people of the note, whole. */
  mentions: Mention[];
  /** Empty for none. */
  opportunityId: string;
}
export interface Related extends Done {
  note: Note;
  /** The tasks made from the note that follow it. */
  backfilled: number;
  /** Who joined the deal by this. */
  joinedDeal: { id: string; name: string }[];
}
export const relateNote: Route<Relation, Related> = route('POST', '/api/note-relate');

/** Asks an AI what came out of a meeting, and keeps its answer on the note. */
export const evaluateMeeting: Route<{ noteId: string }, Done> = route('POST', '/api/note/evaluate-meeting');

/** The notes on these meetings, whichever record each is filed on. */
export const notesOfMeetings: Route<{ ids: string[] }, Done & { notes: Note[] }> = route('POST', '/api/notes-of-meetings');

/** What the user took off the timeline of one record. */
export interface TimelineHidden extends BaseRecord {
  keys?: string[];
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    timeline_hidden: TimelineHidden;
  }
}
interface Place {
  type: string;
  id: string;
}
/** Takes a thread of mails off a record's timeline, or puts it back; the mails themselves stay where they are. */
export const hideOnTimeline: Route<Place & { key: string; undo: boolean }, Done> = route('POST', '/api/timeline/hide');
export const hiddenOnTimeline: Route<Place, Done & { keys: string[] }> = route('GET', '/api/timeline/hidden');

export interface QuickNote {
  /** A company's id, or a partner's; that of any other record for one without an account. */
  companyId: string;
  text: string;
  /** `intel` when absent. */
  kind?: string;
  /** The day it belongs to; now when absent. */
  date?: string;
  /** `internal` or `external`. */
  scope?: string;
  isTranscript?: boolean;
  source?: string;
  /** The document that it is about. */
  docId?: string;
}
export const quickNote: Route<QuickNote, Done & { id: string; name: string; entityType: string }> = route(
  'POST',
  '/api/company/quick-note',
);
