import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Company } from '#book/companies/shared/company.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { quickNote } from '../shared/note-routes.ts';
import { notes, type Notes } from './door.ts';
import { healOrphans } from './heal-orphans.ts';

let app: TestApp;
let use: Notes;
beforeAll(async () => {
  app = await startTestApp(features);
  use = app.use(notes);
  await app.store.put('company', {
    id: 'Comp-1',
    companyName: 'Harlow',
    url: 'https://www.harlow.com/about',
    companyUrl: 'https://www.harlow.com/about',
  });
  await app.store.put('company', { id: 'Comp-2', name: 'Orlick', companyUrl: 'orlick.io', companyId: 'Old-2' } as Company);
  await app.store.put('partner', { id: 'Part-1', name: 'Varn Partners' });
  await app.store.put('contact', { id: 'Cont-1', name: 'Ilsa', email: 'Ilsa@Harlow.com ', companyId: 'Comp-1' });
  await app.store.put('opportunity', { id: 'Opp-1', name: 'Roof', companyId: 'Comp-1' });
});
afterAll(() => app.close());

test('a note is found from the account of the record it is filed on', async () => {
  const filed = { id: expect.stringMatching(/^Note-[0-9a-f]{8}$/), cardId: expect.stringMatching(/^Card-Note-/), date: expect.any(String) };
  const accounts: [string, string, string][] = [
    ['company', 'Comp-1', 'Comp-1'],
    ['contact', 'Cont-1', 'Comp-1'],
    ['opportunity', 'Opp-1', 'Comp-1'],
    ['contact', 'Cont-gone', ''],
    ['lead', 'Lead-1', ''],
  ];
  for (const [entityType, entityId, companyId] of accounts) {
    expect(await use.addNoteToEntity(entityType, entityId, { text: 'Paused', system: true })).toMatchObject({
      ...filed,
      text: 'Paused',
      system: true,
      entityType,
      entityId,
      companyId,
    });
  }
  await use.addNoteToEntity('contact', 'Cont-1', { id: 'Note-own', cardId: 'Card-own', companyId: 'Comp-2', text: 'first' });
  expect(
    await use.addNoteToEntity('contact', 'Cont-1', { id: 'Note-own', cardId: 'Card-own', companyId: 'Comp-2', text: 'second' }),
  ).toMatchObject({ cardId: 'Card-own', companyId: 'Comp-2' });
  expect(app.store.get('note', 'Note-own')).toMatchObject({ text: 'second' });
  expect(await use.addActivityToEntity('contact', 'Cont-1', { subject: 'Call' })).toMatchObject({
    id: expect.stringMatching(/^Act-[0-9a-f]{8}$/),
    subject: 'Call',
    entityId: 'Cont-1',
  });
});

test('a note without a record, or one that can’t be written, gives null and never throws', async () => {
  expect(await use.addNoteToEntity('', 'Comp-1', { text: 'x' })).toBeNull();
  expect(await use.addActivityToEntity('company', '', {})).toBeNull();
  expect(await use.addNoteToEntity('company', 'Comp-1', { text: 'x', mentions: 1n as never })).toBeNull();
  expect(app.lines.at(-1)).toMatch(/^\[addNoteToEntity\] .*BigInt/);
});

test('records are found by address, site, name and older ids', async () => {
  expect(use.getContactIdByEmail(' ilsa@harlow.COM')).toBe('Cont-1');
  expect(use.getContactIdByEmail('')).toBeNull();
  // A merge leaves further addresses in the list that holds guesses too.
  const emailCandidates = [{ address: 'I.Harlow@home.example' }, { address: 'ih@harlow.com', convention: 'initials' }];
  await app.store.patch('contact', 'Cont-1', { emailCandidates });
  expect(['i.harlow@home.example', 'harlow@home.example', 'ih@harlow.com'].map(use.getContactIdByEmail)).toEqual(['Cont-1', null, null]);
  expect(await use.getCompanyIdByDomain('http://harlow.com')).toBe('Comp-1');
  expect((await use._findEntityForKey('company', 'Harlow.com'))?.id).toBe('Comp-1');
  expect((await use._findEntityForKey('company', 'orlick'))?.id).toBe('Comp-2');
  expect((await use._findEntityForKey('contact', 'ilsa@harlow.com'))?.id).toBe('Cont-1');
  expect(await use._findEntityForKey('deal', 'Roof')).toBeNull();
  expect(use.homeOf('Old-2')).toEqual({ type: 'company', id: 'Old-2', name: 'Orlick' });
  expect(use.homeOf('Part-1')).toEqual({ type: 'partner', id: 'Part-1', name: 'Varn Partners' });
  expect(use.homeOf(' ')).toBeNull();
});

test('a note for an account is filed there, and one for somebody without an account on themselves', async () => {
  await app.store.put('contact', { id: 'Cont-9', firstName: 'Ana', lastName: 'Whitfield' });
  const filed = (companyId: string): Promise<unknown> => app.api(quickNote, { companyId, text: 'Three bedrooms' });
  expect([await filed('Comp-1'), await filed('Cont-9'), await filed('gone')]).toMatchObject([
    { ok: true, entityType: 'company' },
    { ok: true, entityType: 'contact', name: 'Ana Whitfield' },
    { ok: false },
  ]);
  expect(await app.store.find('note', { entityId: 'Cont-9' })).toMatchObject([{ entityType: 'contact', text: 'Three bedrooms' }]);
});

test('notes filed on a company that is a partner move to the partner, once', async () => {
  for (const entityId of ['Part-1', 'Part-2', 'Comp-1', 'Old-2', 'Nowhere'])
    await use.addNoteToEntity('company', entityId, { id: `Note-${entityId}`, text: 'intel' });
  expect(app.store.get('note', 'Note-Part-1')).toMatchObject({ entityType: 'partner', companyId: 'Part-1' });
  await app.store.put('partner', { id: 'Part-2', name: 'Late Partners' });
  expect(await healOrphans(app)).toBe(1);
  const moved = app.store.get('note', 'Note-Part-2');
  expect(moved).toMatchObject({ entityType: 'partner', entityId: 'Part-2', refiledAt: expect.any(String) });
  expect(moved).not.toHaveProperty('companyId');
  expect(await healOrphans(app)).toBe(0);
});

test('the notes pane saves its whole list and harms no note that it never shows', async () => {
  const save = (list: unknown[]): Promise<void> => use._syncEntityNotes('company', 'Comp-2', list);
  const stored = (): string[] =>
    app.store
      .getAll('note')
      .filter((note) => note.entityId === 'Comp-2')
      .map((note) => note.text ?? '');
  await use.addNoteToEntity('company', 'Comp-2', { text: 'from the record page', origin: 'entity-note' });
  await use.addNoteToEntity('company', 'Comp-2', { id: 'Note-old', text: 'deleted in the pane' });
  await use.addNoteToEntity('company', 'Comp-2', { id: 'Note-kept', text: 'before' });

  const date = new Date('2026-03-02T10:00').toISOString();
  await save([
    { id: 'Note-kept', text: 'after' },
    { text: 'Called, no answer, will follow up in 2 weeks', date },
    { text: 'We follow up tomorrow', isTranscript: true, date },
    'not a note',
    null,
  ]);
  expect(stored()).toEqual(['from the record page', 'after', 'Called, no answer, will follow up in 2 weeks', 'We follow up tomorrow']);
  const tasks = (): unknown[] =>
    app.store
      .getAll('activity')
      .filter((activity) => activity.entityId === 'Comp-2')
      .map(({ subject, dueDate, status, companyId }) => [subject, dueDate, status, companyId]);
  const derived = [
    ['Follow up', '2026-03-16', 'open', 'Comp-2'],
    ['Outreach attempt (no answer)', undefined, 'done', 'Comp-2'],
  ];
  expect(tasks()).toEqual(derived);

  await save(app.store.getAll('note').filter((note) => note.entityId === 'Comp-2' && !note.origin));
  expect(stored()).toHaveLength(4);
  expect(tasks()).toEqual(derived);
});

test('people tagged in a new note about a deal join the deal', async () => {
  const mentions = [{ id: 'Cont-1' }, { id: 'Cont-1', type: 'contact' }, { id: 'Cont-gone' }, { id: 'Comp-2', type: 'company' }];
  await use._syncEntityNotes('opportunity', 'Opp-1', [{ id: 'Note-deal', text: '@Ilsa signs', mentions }]);
  expect(app.store.getLinked('Opp-1')).toEqual(['Comp-1', 'Cont-1']);
  expect(app.lines.at(-1)).toBe('[note] Note-deal: 1 tagged contact(s) joined deal Roof — Ilsa');
});
