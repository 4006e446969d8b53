import { expect, test, vi } from 'vitest';
import type { Html } from '#core/page/html.ts';
import { serve } from '#core/page/testing.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { cellWriter } from './cell.ts';
import { _defaultFormatters } from './default-formatters.ts';
import { _etLiCell, _etLiInfo } from './linkedin.ts';
import { _entityInitials, nameCell } from './name-cell.ts';
import { _renderSeqNameOnly, _renderSeqStatusPill, _seqStatusForRow, readSequences } from './sequence-status.ts';

function drawn(written: Html): { text: string; classes: string; title: string } {
  const holder = document.createElement('template');
  holder.innerHTML = written.text;
  const element = holder.content.querySelector('.toned') ?? holder.content.firstElementChild;
  return { text: holder.content.textContent.trim(), classes: element?.className ?? '', title: element?.getAttribute('title') ?? '' };
}
const row = (fields: object = {}): AnyRecord => ({ id: 'x', ...fields });
const cell = (field: string, value: unknown, fields?: object): ReturnType<typeof drawn> =>
  drawn(_defaultFormatters[field]!(value, row(fields)));

test('fields with a meaning show it by words and colour', () => {
  vi.useFakeTimers({ now: new Date('2026-12-26T12:00:00') });
  const hoursAgo = (hours: number): string => new Date(Date.now() - hours * 3_600_000).toISOString();
  const cases: [field: string, value: unknown, text: string, tone?: string, fields?: object][] = [
    ['buyerFits', 0, '∅'],
    ['buyerFits', 7, '7 3 high', 'green', { buyerFitsHigh: 3 }],
    ['ownerAbsentee', 'Yes', 'elsewhere', 'amber'],
    ['ownerAbsentee', 'no', 'at the house'],
    ['status', 'REMOVE', 'REMOVE', 'red'],
    ['status', 'constructor', 'Constructor', 'muted'],
    ['createdAt', hoursAgo(15), '12/25/2026 1d ago'],
    ['createdAt', hoursAgo(30), '12/25/2026 1d ago'],
    ['createdAt', hoursAgo(8 * 24), '12/18/2026'],
    ['createdAt', hoursAgo(-0.01), '12/26/2026 today'],
    ['createdAt', '2026-12-18', '12/18/2026'],
    ['createdAt', 'soon', '∅'],
    ['rating', 80, '80', 'green'],
    ['rating', 'good', 'good', 'red'],
    ['leadScore', 85, '85', 'green'],
    ['leadScore', 84.9, '84.9', 'cyan'],
    ['leadScore', 'hot', 'hot'],
    ['lighthouse', 0.93, '93', 'green'],
    ['lighthouse', { mobile: { performance: 0.4 } }, '40', 'red'],
    ['lighthouse', 'see report', 'audited'],
    ['notesSummary', '{"text":"Wants a second site"}', 'Wants a second site'],
    ['notesSummary', 'x'.repeat(90), `${'x'.repeat(80)}…`],
    ['notesSummaryHistory', '[1]', '1 summary'],
    ['notesSummaryHistory', [1, 2], '2 summaries'],
    ['notesSummaryHistory', '[', '∅'],
  ];
  for (const [field, value, text, tone, fields] of cases) {
    const shown = cell(field, value, fields);
    expect([field, shown.text, tone ? shown.classes.includes(tone) : true]).toEqual([field, text, true]);
  }
  vi.useRealTimers();
});

test('what a type declares a label is one in the list, too, whatever it is called', () => {
  const write = (field: string, declared?: string): string => cellWriter(field, 'text', {}, declared)(row({ [field]: 'Rented' })).text;
  expect(write('Stan', 'pill')).toBe(write('status'));
  expect(write('Stan')).toBe('Rented');
});

test('an hour reads as the user’s clock tells it, a website as people say it, and only the stages of a deal have a gauge', () => {
  const write = (field: string, value: unknown): string => cellWriter(field, 'text')(row({ [field]: value })).text;
  expect(write('time', '14:00')).toMatch(/^2:00\sPM$/);
  expect(write('stage', 'search')).toBe('Search');
  expect(write('website', 'https://www.harlow.example/')).toContain('>harlow.example<');
  expect(write('stage', 'Negotiation')).toContain('gauge');
  // What is being counted is not nobody.
  expect([undefined, 0].map((count) => write('contactsCount', count))).toEqual([
    expect.stringContaining('Being counted'),
    expect.stringContaining('>0<'),
  ]);
});

test('a LinkedIn cell leads to the saved page, else to a search for the name', () => {
  expect(_etLiInfo(row({ firstName: 'Ana', linkedIn: '//linkedin.com/in/ana' }))).toMatchObject({
    stored: true,
    href: 'https://www.linkedin.com/in/ana',
  });
  expect(_etLiInfo(row({ firstName: 'Ana', lastName: 'Bo', company: 'Harlow & Co' }))?.href).toMatch(
    /\/search\/results\/all\/\?keywords=Ana%20Bo%20Harlow%20%26%20Co$/,
  );
  expect(_etLiInfo(row({ companyName: 'Harlow' }))).toMatchObject({
    stored: false,
    href: expect.stringMatching(/\/search\/results\/companies\/\?keywords=Harlow$/),
  });
  expect(_etLiInfo(row())).toBeNull();
  expect(drawn(_etLiCell('linkedin.com/in/x', row())).title).toBe('Open the saved LinkedIn page');
});

test('a row is told by its letters', () => {
  const cases: [object, string][] = [
    [{ firstName: 'ana', lastName: 'bo' }, 'AB'],
    [{ name: 'Halden Pharma Wholesale' }, 'HP'],
    [{ name: 'Müller & Söhne GmbH & Co. KG' }, 'MS'],
    [{ email: 'x@y.z' }, 'X'],
    [{}, '?'],
  ];
  for (const [fields, letters] of cases) expect(_entityInitials(row(fields))).toBe(letters);
});

test('a last name alone is no first name, too', () => {
  const shown = (fields: object): string => drawn(nameCell('contact', 'firstName')(row(fields))).text;
  expect([{ firstName: 'Ana', lastName: 'Bo' }, { lastName: 'Bo' }, { email: 'x@y.z' }].map(shown)).toEqual(['AAna', 'B∅', 'Xx@y.z']);
});

test('where a record came from is told in words, as the user wrote it where they did', () => {
  const told = (source: string): string => drawn(cellWriter('source', 'text')(row({ source }))).text;
  expect(['email', 'list-import', 'iPad fair', 'x.com'].map(told)).toEqual(['Email', 'List import', 'iPad fair', 'x.com']);
});

test('a contact shows where it stands in outreach, and its sequence only while it is in one', async () => {
  serve({
    '/api/sequences': { ok: true, sequences: [{ id: 'seq-1', name: 'Spring' }] },
    '/api/sequences/held': { ok: true, contactIds: ['held'] },
  });
  await readSequences();
  const cases: [object, label: string, sequence: string][] = [
    [{ currentSequence: 'seq-1' }, 'Active: Spring', 'Spring'],
    [{ id: 'held', currentSequence: 'seq-1' }, 'Paused: Spring', 'Spring'],
    [{ Sequence: 'seq-9', status: 'active' }, 'Active: seq-9', 'seq-9'],
    [{ currentSequence: 'seq-1', status: ' Replied ' }, 'Replied', '—'],
    [{ currentSequence: 'seq-1', callBooked: 'yes' }, 'Call booked', '—'],
    [{ status: 'opt-out' }, 'Opt-out', '—'],
    [{ unsubscribed: true, status: 'active' }, 'Opt-out', '—'],
    [{}, 'Not enrolled', '—'],
  ];
  for (const [fields, label, sequence] of cases)
    expect([_seqStatusForRow(row(fields)).label, drawn(_renderSeqNameOnly(row(fields))).text]).toEqual([label, sequence]);
  expect(drawn(_renderSeqStatusPill(row())).classes).toContain('outlined');
});
