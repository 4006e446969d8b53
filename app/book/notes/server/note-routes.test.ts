import { afterAll, beforeAll, expect, test } from 'vitest';
import { assistant } from '#ai/models/server/door.ts';
import type { Question } from '#ai/models/shared/assistant.ts';
import { activityList } from '#day/calendar/shared/activity-routes.ts';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { Table } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { noteList, saveRecord } from '#book/records/shared/record-routes.ts';
import { internalActivity, internalSummary, notesSummary } from '../shared/internal-routes.ts';
import type { Note } from '../shared/note.ts';
import {
  deleteNote,
  editNote,
  evaluateMeeting,
  hiddenOnTimeline,
  hideOnTimeline,
  relateNote,
  setNoteMeta,
  undoNoteEdit,
} from '../shared/note-routes.ts';

let app: TestApp;
const asked: Question[] = [];
let said = '';
/** Come before `said`, each once. */
const saidFirst: string[] = [];
const ai = {
  services: [
    provide(assistant, () => ({
      answer: (question: Question) => (asked.push(question), { ok: true as const, text: saidFirst.shift() ?? said }),
    })),
  ],
};

beforeAll(async () => {
  app = await startTestApp([...features, ai]);
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Dana', companyId: 'Comp-1' });
  await app.store.put('contact', { id: 'Cont-2', firstName: 'Tomas', companyId: 'Comp-1' });
  await app.store.put('opportunity', { id: 'Opp-1', name: 'Renewal', companyId: 'Comp-1', contactId: 'Cont-main' });
});
afterAll(() => app.close());

async function notesAbout(id: string): Promise<string[]> {
  const answer = await app.api(noteList, { about: id });
  return 'records' in answer ? answer.records.map((note) => note.id) : [];
}
async function tasksOf(query: object): Promise<unknown[]> {
  const answer = await app.api(activityList, query);
  return answer.ok ? answer.activities.map(({ subject, dueDate, status }) => [subject, dueDate, status]) : [];
}

test('a note shows on every record it names, and leaves one task however often it is saved', async () => {
  const mentions = [
    { type: 'contact', id: 'Cont-1', label: 'Dana' },
    { type: 'opportunity', id: 'Opp-1', label: 'Renewal' },
  ];
  const record = {
    id: 'note-1',
    entityType: 'company',
    entityId: 'Comp-1',
    text: '@Dana wants @Renewal split, follow up on Tuesday',
    date: '2026-03-04T10:00:00',
    mentions,
  };
  for (let time = 0; time < 3; time++) await app.api(saveRecord, { type: 'note' as Table, record });
  await app.api(editNote, { id: 'note-1', text: `${record.text}!`, noteType: 'note', isTranscript: false, date: '' });

  for (const id of ['Comp-1', 'Cont-1', 'Opp-1']) expect(await notesAbout(id)).toEqual(['note-1']);
  const task = [['Follow up with Dana', '2026-03-10', 'open']];
  expect(await tasksOf({ companyId: 'Comp-1', rollup: '1' })).toEqual(task);
  expect(await tasksOf({ contactId: 'Cont-1' })).toEqual(task);
  expect(await tasksOf({ contactId: 'Cont-2' })).toEqual([]);
});

test('an edit that was typed over an older wording is refused until that one was read', async () => {
  await app.store.put('note', { id: 'note-3', text: 'They sign on Monday' });
  const edit = { id: 'note-3', text: 'The budget is 40k', was: 'They sign' };
  expect(await app.api(editNote, edit)).toMatchObject({ ok: false, text: 'They sign on Monday' });
  expect(app.store.get('note', 'note-3')).toMatchObject({ text: 'They sign on Monday' });
  expect(await app.api(editNote, { ...edit, was: 'They sign on Monday' })).toMatchObject({ ok: true, note: { text: edit.text } });
});

test('an edit keeps the wording before it for one undo, and the time of day for another day', async () => {
  await app.store.put('note', { id: 'note-2', text: 'first', content: 'first', noteType: 'call', date: '2026-03-04T10:30:00' });
  const edit = (text: string, date = ''): object => ({ id: 'note-2', text, noteType: 'note', isTranscript: true, date });
  expect(await app.api(editNote, edit('second', '2026-03-09') as never)).toMatchObject({
    ok: true,
    note: { canUndo: true, isTranscript: true },
  });
  const stored = app.store.get('note', 'note-2');
  expect(stored).toMatchObject({ text: 'second', content: 'second', date: new Date(2026, 2, 9, 10, 30).toISOString() });
  expect(stored).not.toHaveProperty('noteType');
  expect(await app.api(editNote, edit('  ') as never)).toMatchObject({ ok: false });

  await app.api(editNote, { id: 'note-2', date: '2026-03-10' });
  expect(await app.api(undoNoteEdit, { id: 'note-2' })).toMatchObject({ note: { text: 'first', content: 'first' } });
  expect(await app.api(undoNoteEdit, { id: 'note-2' })).toMatchObject({ ok: false });
});

test('tone and scope are set by hand and given back; a deleted note is gone', async () => {
  await app.store.put('note', { id: 'note-3', text: 'x' });
  await app.api(setNoteMeta, { noteId: 'note-3', toneOverride: 'negative' });
  await app.api(setNoteMeta, { noteId: 'note-3', scopeOverride: 'internal' });
  expect(app.store.get('note', 'note-3')).toMatchObject({ toneOverride: 'negative', scopeOverride: 'internal' });
  await app.api(setNoteMeta, { noteId: 'note-3', toneOverride: 'auto' });
  expect(app.store.get('note', 'note-3')).not.toHaveProperty('toneOverride');
  expect(await app.api(deleteNote, { noteId: 'note-3' })).toEqual({ ok: true });
  expect(await app.api(deleteNote, { noteId: 'note-3' })).toMatchObject({ ok: false });
});

test('a related note takes its task and its people to the deal; who is untagged stays on it', async () => {
  await app.store.put('contact', { id: 'Cont-main', firstName: 'Ruth' });
  const people = (...ids: string[]) => ids.map((id) => ({ type: 'contact', id, label: id }));
  const related = await app.api(relateNote, { id: 'note-1', mentions: people('Cont-2', 'Cont-gone', 'Cont-main'), opportunityId: 'Opp-1' });
  expect(related).toMatchObject({ note: { opportunityName: 'Renewal' }, backfilled: 1, joinedDeal: [{ id: 'Cont-2', name: 'Tomas' }] });
  expect(app.store.get('note', 'note-1')?.mentions?.map((mention) => (mention as { id: string }).id)).toEqual([
    'Cont-2',
    'Cont-gone',
    'Cont-main',
    'Opp-1',
  ]);
  expect(await tasksOf({ contactId: 'Cont-1' })).toEqual([]);

  const again = await app.api(relateNote, { id: 'note-1', mentions: [], opportunityId: '' });
  expect(again).toMatchObject({ backfilled: 1, joinedDeal: [] });
  expect(app.store.getLinked('Opp-1')).toContain('Cont-2');
});

test('mails are taken off one record’s timeline alone', async () => {
  const place = { type: 'company', id: 'Comp-1' };
  await app.api(hideOnTimeline, { ...place, key: 'it’s "late"', undo: false });
  expect(await app.api(hiddenOnTimeline, place)).toEqual({ ok: true, keys: ['it’s "late"'] });
  expect(await app.api(hiddenOnTimeline, { type: 'contact', id: 'Cont-1' })).toEqual({ ok: true, keys: [] });
  await app.api(hideOnTimeline, { ...place, key: 'it’s "late"', undo: true });
  expect(await app.api(hiddenOnTimeline, place)).toEqual({ ok: true, keys: [] });
});

test('a transcript is read in parts, and what an AI answers is kept as plain sentences', async () => {
  await app.store.put('note', { id: 'note-4', isTranscript: true, text: 'Dana: we need three loggers.\n'.repeat(4000) });
  said =
    'Here it is: {"evaluation":"They want three.","highlights":[{"topic":"Loggers","detail":"three"}],"nextSteps":["Send the quote"],"openPricing":"They ask for a quote."}';
  saidFirst.push(said.replace('They ask for a quote.', 'None'));
  expect(await app.api(evaluateMeeting, { noteId: 'note-4' })).toEqual({ ok: true });
  expect(asked).toHaveLength(2);
  const read: Partial<Note> = {
    aiHighlights: ['Loggers: three'],
    aiNextSteps: ['Send the quote'],
    aiCustomerActions: [],
    aiOpenPricing: 'They ask for a quote.',
  };
  expect(app.store.get('note', 'note-4')).toMatchObject(read);

  said = 'Sorry, no.';
  await app.store.put('note', { id: 'note-5', text: 'short' });
  expect(await app.api(evaluateMeeting, { noteId: 'note-5' })).toMatchObject({ ok: false });
  expect(app.store.get('note', 'note-5')).not.toHaveProperty('aiEvaluation');
});

test('what the own side did about an account is told from what it did with it, and summed up', async () => {
  await app.saveConfig({ userEmail: 'elin@quorvel.example' });
  const { store } = app;
  await store.put('company', { id: 'Comp-9', companyName: 'Harlow' });
  const about = { entityType: 'company', entityId: 'Comp-9', companyId: 'Comp-9' };
  await store.put('note', { ...about, id: 'n-ours', text: 'Team sync: we offer 10 %', date: '2026-03-02' });
  await store.put('note', { ...about, id: 'n-set', text: 'Price floor', scopeOverride: 'internal', date: '2026-03-03' });
  await store.put('note', { ...about, id: 'n-theirs', text: 'Met with the customer, our team was there', date: '2026-03-04' });
  await store.put('note', { ...about, id: 'n-ai', kind: 'ai_summary', promptName: 'Next best action', text: 'Hold an internal debrief' });
  await store.put('activity', {
    ...about,
    id: 'a-ours',
    subject: 'Plan',
    status: 'done',
    attendees: [{ email: 'Idris@quorvel.example', name: 'Idris Kaya' }],
    meetingStart: '2026-03-01T10:00:00Z',
  });
  await store.put('activity', { ...about, id: 'a-theirs', subject: 'Team sync', attendees: 'idris@quorvel.example, dana@harlow.example' });
  const account = { companyId: 'Comp-9', name: 'Harlow' };
  expect(await app.api(internalActivity, account)).toMatchObject({
    notes: [{ id: 'n-set' }, { id: 'n-ours' }],
    meetings: [{ id: 'a-ours' }],
    teamEmails: [{ email: 'idris@quorvel.example', name: 'Idris Kaya' }],
  });
  said = ' Idris offers 10 %. ';
  expect(await app.api(internalSummary, account)).toMatchObject({ summary: 'Idris offers 10 %.' });
  expect(store.get('company', 'Comp-9')).toMatchObject({ internalSummary: { text: 'Idris offers 10 %.' } });
  said = '- They want ten.\n→ Send the quote';
  expect(await app.api(notesSummary, account)).toMatchObject({ ok: true, summary: said });
  expect([asked.at(-1)?.text.includes('Met with the customer'), store.get('company', 'Comp-9')?.notesSummary?.text]).toEqual([true, said]);
  for (const route of [internalSummary, notesSummary])
    expect(await app.api(route, { companyId: 'none', name: '' })).toMatchObject({ ok: false });
});
