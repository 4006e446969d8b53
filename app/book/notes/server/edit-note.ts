import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { instantOf, localDay } from '#book/records/shared/calendar-day.ts';
import { textOf, type Note } from '../shared/note.ts';
import { loggedActivityId } from '../shared/promise.ts';
import { deleteNote, editNote, setNoteMeta, undoNoteEdit, type EditedNote } from '../shared/note-routes.ts';
import { correctDerived } from './follow-note.ts';

export const gone = 'This note is not there any more.';

/** A note that is given another day keeps its time of day. */
function dateFrom(typed: string, before: string | undefined): string | undefined {
  const instant = instantOf(typed);
  if (Number.isNaN(instant)) return before;
  const old = new Date(instantOf(before ?? ''));
  if (typed.length > 10 || Number.isNaN(old.getTime())) return new Date(instant).toISOString();
  if (localDay(old) === typed) return before;
  return new Date(new Date(instant).setHours(old.getHours(), old.getMinutes(), old.getSeconds())).toISOString();
}

/** Some notes keep their text under an older name too. */
function withText(note: Note, text: string): Partial<Note> {
  return { text, ...(note.content !== undefined && { content: text }) };
}

function edited({ text, noteType, isTranscript, date, editedAt, previousText }: Note): EditedNote {
  return { text, noteType, isTranscript, date, editedAt, canUndo: previousText !== undefined } as EditedNote;
}

const text = z.string();
const tones = z.enum(['positive', 'negative', 'neutral', 'auto']);
const scopes = z.enum(['internal', 'external', 'auto']);

export const answerNoteEdits: Answered[] = [
  answer(
    editNote,
    {
      id: z.string(),
      text: text.optional(),
      noteType: text.optional(),
      isTranscript: z.boolean().optional(),
      date: text.optional(),
      was: text.optional(),
    },
    async ({ id, text: typed, noteType, isTranscript, date, was }, app) => {
      const { store, now } = app;
      if (typed?.trim() === '') return refuse(400, 'A note cannot be emptied — use Delete.');
      const note = store.get('note', id);
      if (!note) return refuse(404, gone);
      const before = textOf(note);
      const isChanged = typed !== undefined && typed !== before && was !== undefined && was !== before;
      if (isChanged) return refuse(409, 'This note was changed meanwhile.', { text: before });
      const saved = await store.patch('note', id, {
        ...(typed !== undefined && typed !== before && { ...withText(note, typed), previousText: before }),
        ...(noteType !== undefined && { noteType: noteType === 'note' ? undefined : noteType || undefined }),
        ...(isTranscript !== undefined && { isTranscript: isTranscript || undefined }),
        ...(date !== undefined && { date: dateFrom(date, note.date) }),
        editedAt: new Date(now()).toISOString(),
      } as Partial<Note>);
      if (!saved) return refuse(404, gone);
      await correctDerived(app, saved, note);
      return { ok: true, note: edited(saved) };
    },
  ),
  answer(undoNoteEdit, { id: z.string() }, async ({ id }, app) => {
    const { store } = app;
    const note = store.get('note', id);
    if (!note) return refuse(404, gone);
    if (note.previousText === undefined) return refuse(400, 'No earlier wording is kept of this note.');
    const saved = await store.patch('note', id, { ...withText(note, note.previousText), previousText: undefined } as Partial<Note>);
    if (!saved) return refuse(404, gone);
    await correctDerived(app, saved, note);
    return { ok: true, note: saved };
  }),
  answer(deleteNote, { noteId: z.string() }, async ({ noteId }, { store }) => {
    if (!store.get('note', noteId)) return refuse(404, gone);
    await store.remove('note', noteId);
    // The history would go on telling of the call, in the note's words.
    const logged = loggedActivityId({ id: noteId });
    if (store.get('activity', logged)) await store.remove('activity', logged, { reason: 'its note was deleted' });
    return { ok: true };
  }),
  answer(
    setNoteMeta,
    { noteId: z.string(), toneOverride: tones.optional(), scopeOverride: scopes.optional() },
    async ({ noteId, ...sent }, { store }) => {
      const chosen = Object.entries(sent).map(([field, value]) => [field, value === 'auto' ? undefined : value]);
      const saved = await store.patch('note', noteId, Object.fromEntries(chosen) as Partial<Note>);
      return saved ? { ok: true } : refuse(404, gone);
    },
  ),
];
