import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { importList } from '../../shared/import-list.ts';
import { foldQuoted, pastedTable, toolResult, toolTable } from '../../shared/list-table.ts';

test.each(['Pacific/Auckland', 'America/Los_Angeles'])(
  'a list of people and what happened comes in once, and fills only what was empty (%s)',
  async (zone) => {
    vi.stubEnv('TZ', zone);
    onTestFinished(() => void vi.unstubAllEnvs());
    const app = await startTestApp(features);
    onTestFinished(() => app.close());
    const { store } = app;
    await store.put('company', { id: 'sea', companyName: 'Marsvik Seafood' });
    await store.put('contact', {
      id: 'dana',
      firstName: 'Dana',
      lastName: 'Whit',
      email: 'dana@sea.example',
      companyId: 'sea',
      company: 'Marsvik Seafood',
      jobTitle: 'Buyer',
    });
    const headers = ['Name', 'Email', 'Title', 'Company', 'Notes', 'Date'];
    const rows = [
      ['Dana Whit', 'dana@sea.example', 'Clerk', 'Marsvik Seafood', 'Wants a quote', '3/2/2026'],
      ['Sam Ortiz', 'sam@orme.example', '', 'Orme Steel', 'Met at the fair', 'soon'],
      ['', '', '', 'Marsvik Seafood', 'Moved to Astoria', ''],
    ];
    const first = await app.api(importList, { headers, rows });
    expect(first).toMatchObject({
      ok: true,
      companiesCreated: 1,
      contactsCreated: 1,
      contactsUnchanged: 1,
      notesAdded: 2,
      notesBadDate: 1,
    });
    expect(store.get('contact', 'dana')?.jobTitle).toBe('Buyer');
    expect(await store.find('note', { entityId: 'dana' })).toMatchObject([{ text: 'Wants a quote', companyId: 'sea' }]);
    expect(await store.find('note', { entityId: 'sea' })).toMatchObject([{ text: 'Moved to Astoria' }]);
    expect(toolResult(await app.api(importList, { headers, rows: rows.slice(0, 1) }))).toBe(
      '✓ Imported: 1 person already there, 1 note already there.',
    );
    const strangers = [['Ann Lee', 'ann@new.example', '', 'New Foods', '', '']];
    expect(await app.api(importList, { headers, rows: strangers, existingOnly: true })).toMatchObject({
      skippedNoAccount: 1,
      contactsCreated: 0,
    });
    expect(store.count('company')).toBe(2);

    const german = {
      headers: ['Name', 'E-Mail', 'Firma', 'Notiz', 'Datum', 'Budget'],
      rows: [['Dana Whit', 'dana@sea.example', '', 'Rückruf', '12.11.2025', '5k']],
    };
    expect(toolResult(await app.api(importList, german))).toBe(
      '✓ Imported: 1 person already there, 1 note added. Columns that zovira did not read: Budget.',
    );
    expect(await store.find('note', { entityId: 'dana' })).toContainEqual(
      expect.objectContaining({ text: 'Rückruf', date: new Date('2025-11-12T12:00').toISOString() }),
    );
  },
);

test('a row that names nobody and has no address makes no contact; its note is one on the company', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const rows = [
    ['', 'n/a', 'Marsvik Seafood', 'Closed in July'],
    ['', 'none', '', ''],
  ];
  const answer = await app.api(importList, { headers: ['Name', 'Email', 'Company', 'Note'], rows });
  expect(answer).toMatchObject({ contactsCreated: 0, companiesCreated: 1, notesAdded: 1 });
  expect(app.store.count('contact')).toBe(0);
});

test('profiles are kept, and the days of notes read as systems write them and in the order that their column shows', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const days = ['2026-03-02T10:00:00Z', '03/04/2026 2:30 PM', '25/04/2026', 'soon'];
  const rows = days.map((day) => ['Dana Whit', 'dana@sea.example', `Called ${day}`, day, 'linkedin.com/in/dana-whit']);
  const headers = ['Name', 'Email', 'Note', 'Date', 'LinkedIn'];
  expect(await app.api(importList, { headers, rows })).toMatchObject({ notesAdded: 3, notesBadDate: 1, unread: [] });
  expect(await app.store.find('contact', {})).toMatchObject([{ linkedIn: expect.stringContaining('linkedin.com/in/dana-whit') }]);
  const notes = await app.store.find('note', {});
  expect(notes.map(({ date = '' }) => localDayOf(date)).toSorted()).toEqual(['2026-03-02', '2026-04-03', '2026-04-25']);
});

test('a table handed over is brought into shape, and what is too much is told', () => {
  const table = toolTable({ headers: [' Name ', 'Email'], rows: [['Dana', null, 'more'], { ' Name ': 'Sam' }, ['', ' '], 'x'] });
  expect(table).toEqual({
    headers: ['Name', 'Email'],
    rows: [
      ['Dana', ''],
      ['Sam', ''],
    ],
    cut: 0,
  });
  expect([toolTable({ headers: [''], rows: [['a']] }), toolTable({ headers: ['a'], rows: [{ b: 1 }] }), toolTable(null)]).toEqual([
    null,
    null,
    null,
  ]);
  const many = toolTable({ headers: ['a'], rows: Array.from({ length: 505 }, () => ['x']) });
  expect(toolResult({ ok: true }, many?.cut)).toBe(
    'Nothing new: every row was already in zovira. 5 rows beyond the first 500 were not read: send them in another call.',
  );
  expect([toolResult(null, 5), toolResult({ ok: false, error: 'busy' })]).toEqual([
    'The import did not run: no answer from zovira.',
    'The import did not run: busy.',
  ]);
});

test('a line break within a quoted cell of a spreadsheet ends no row', () => {
  const text = 'Name\tNote\r\nDana\t"Says ""yes""\nand\tmore"\r\nSam\t5" pipe';
  expect(pastedTable(text)).toEqual({
    headers: ['Name', 'Note'],
    rows: [
      ['Dana', 'Says "yes"\nand more'],
      ['Sam', '5" pipe'],
    ],
  });
  expect(foldQuoted('a\t"open\nend')).toBe('a\t"open\nend');
});
