import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { openBoard, section } from '../../testing.ts';
import { docHtml, plainSummary } from './document.ts';

const note: Note = {
  id: 'n1',
  date: '2026-07-30',
  noteType: 'meeting',
  text: 'Ann: hello <there>',
  mentions: [
    { type: 'contact', id: 'c1', label: 'Ann Lee' },
    { type: 'opportunity', id: 'o1', label: 'A deal' },
  ],
  speakers: ['Ann Lee', { name: 'Bo Ek' }, 'Speaker 2'],
  aiEvaluation: 'They buy.\nSoon.\n\nBudget is set.',
  aiHighlights: ['Fast', { title: 'Cheap' }],
  aiNextSteps: [{ text: 'Send the quote', title: 'Quote' }],
  aiCustomerActions: [],
  aiOpenPricing: '  ',
} as unknown as Note;
const bare: Note = { id: 'n2', text: 'Nothing came of it' } as Note;

const neighbours = window as unknown as Record<string, unknown>;
const read = (html: string): Document => new DOMParser().parseFromString(html, 'text/html');
const toasts = (): string[] => [...document.querySelectorAll('.toast')].map((toast) => toast.textContent.replace(/\s+/g, ' ').trim());

beforeEach(async () => {
  for (const toast of document.querySelectorAll('.toast')) toast.remove();
  section('hull');
  if (!('_ceNotesCache' in window)) expose({ _ceNotesCache: { n1: note, n2: bare } });
  await openBoard([{ type: 'hull', enabled: true, w: 6, h: 1 }]);
  on._entityDetailState!.record['company'] = 'Marsvik';
});

test('a meeting is written for paper with what it has, and every word of it on request', () => {
  const page = read(docHtml(note, true).text);
  const texts = (of: string): string[] => [...page.querySelectorAll(of)].map(({ textContent }) => textContent);
  expect(page.title).toBe('Marsvik — Meeting summary');
  expect(texts('h1, h2, h3')).toEqual(['Marsvik', 'Summary', 'Highlights', 'What we owe them', 'Full transcript']);
  expect(texts('p')).toEqual(['Meeting summary · Jul 30, 2026 · Ann Lee, Bo Ek', 'They buy.Soon.', 'Budget is set.']);
  expect(texts('li')).toEqual(['Fast', 'Cheap', 'Send the quote']);
  expect(texts('.transcript')).toEqual(['Ann: hello <there>']);
  expect(page.querySelectorAll('br')).toHaveLength(1);
});

test('the summary goes as plain text too', () => {
  expect(plainSummary(note).split('\n')).toEqual([
    'Marsvik — Meeting summary (Jul 30, 2026)',
    '',
    'They buy.',
    'Soon.',
    '',
    'Budget is set.',
    '',
    'Highlights:',
    '• Fast',
    '• Cheap',
    '',
    'What we owe them:',
    '• Send the quote',
  ]);
});

test('a page without an account lends its heading, and without one the meeting stands for itself', () => {
  const { record } = on._entityDetailState!;
  delete record['company'];
  record['partnerName'] = 'Alder';
  expect(read(docHtml(bare, false).text).title).toBe('Alder — Meeting summary');
  delete record['partnerName'];
  expect(read(docHtml(bare, false).text).title).toBe('Nautilus — Meeting summary');
  document.querySelector('#edRecordHead')?.remove();
  const page = read(docHtml(bare, false).text);
  expect([page.title, page.querySelector('h1')?.textContent, page.querySelector('.transcript')]).toEqual([
    'Meeting summary',
    'Meeting',
    null,
  ]);
});

test('a meeting without a summary shares its words alone', () => {
  const dead = (id: string): (string | undefined)[] => {
    on._zvTxShare(id);
    const items = [...document.querySelectorAll<HTMLButtonElement>('.menu:popover-open button[aria-disabled]')].map(({ textContent }) =>
      textContent.trim().slice(0, 16),
    );
    document.querySelector<HTMLElement>('.menu:popover-open')?.hidePopover();
    return items;
  };
  expect(dead('n2')).toEqual(['Download PDF — s', 'Email the summar', 'Copy the summary']);
  expect(dead('n1')).toEqual([]);
});

test('a mail carries the summary without heading and footer; what can’t be done is said', async () => {
  await on._zvTxShareDo('gone', 'pdf');
  const fetched = vi.spyOn(window, 'fetch').mockResolvedValue(new Response('', { status: 500 }));
  await on._zvTxShareDo('n1', 'pdf');
  fetched.mockRestore();
  expect(toasts().join(' | ')).toMatch(/Could not find that transcript.*No PDF.*the PDF could not be made \(500\)/);
  const mails: { subject: string; bodyHtml: string }[] = [];
  neighbours['_mailCompose'] = (mail: (typeof mails)[0]) => mails.push(mail);
  await on._zvTxShareDo('n1', 'email');
  expect(mails[0]?.subject).toBe('Marsvik — meeting summary (Jul 30, 2026)');
  expect(mails[0]?.bodyHtml).toMatch(/^<p style="[^"]+">Meeting summary · /);
  expect(mails[0]?.bodyHtml).not.toMatch(/<h1|From zovira/);
});
