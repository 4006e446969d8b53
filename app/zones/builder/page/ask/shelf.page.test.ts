import { expect, test } from 'vitest';
import { serve } from '#core/page/testing.ts';
import { GROUP } from '../../shared/ask/rules.ts';
import type { ShelfRow } from '../../shared/ask/routes.ts';

const row = (id: string, group: string, more: Partial<ShelfRow> = {}): ShelfRow => ({
  id,
  group,
  filename: `${id}.pdf`,
  ownGroup: false,
  chars: 1000,
  pieces: 1,
  on: false,
  at: '',
  ...more,
});
const many = Array.from({ length: 38 }, (_, at) => row(`deck ${at}`, 'Decks', { on: true }));
const docs = [
  ...many,
  ...['a', 'b', 'c', 'd', 'e'].map((id) => row(`leaflet ${id}`, 'Leaflets')),
  row('plan', GROUP, { account: true, filename: 'Küchenplan.pdf'.normalize('NFD') }),
];
const answer = { ok: true, max: 40, budget: 40_000, maxPieces: 240, suggest: [], groups: ['Decks', 'Leaflets', GROUP], docs };
const { asked } = serve({ '/api/room/ask/docs': answer, '/api/room/ask/group': { ok: true } });
// The start page, which these join.
Object.assign(window, { _zvsAction: () => {}, _zvsView: () => {} });
await import('../builder.ts');
const { on } = await import('#core/page/handlers.ts');

const text = (id: string): string => document.getElementById(id)?.textContent ?? '';
const button = (label: string, at = 0): HTMLElement =>
  [...document.querySelectorAll<HTMLElement>('#zvZaModal button')].filter((one) => one.textContent?.trim() === label)[at]!;
const ticked = (): string[] => [...document.querySelectorAll<HTMLInputElement>('.zaDoc:checked')].map(({ value }) => value);

test('ticking all stops at the limit and leaves the account’s own files to a press of their own', async () => {
  await on._zvZoneAskDocs('Room-1');
  expect(text('zaCount')).toBe('38 of 40 ticked · 38k of 40k characters');
  button('Tick all').click();
  expect(ticked().slice(38)).toEqual(['leaflet a', 'leaflet b']);
  expect(document.getElementById('toasts')?.textContent).toContain('so 3 were left unticked');

  const filter = document.querySelector<HTMLInputElement>('#zaFilter')!;
  // Files from a Mac have an accent as a character of its own.
  for (const typed of ['PLAN', 'küchenplan', 'kuche']) {
    filter.value = typed;
    on._zvZoneAskDocsFilter();
    expect(text('zaTickAll')).toBe('Tick the 0 shown');
    expect(document.querySelectorAll('.za-group:not([hidden])').length).toBe(1);
  }
  filter.value = '';
  on._zvZoneAskDocsFilter();
  button('None').click();
  expect(ticked()).toEqual([]);
  button('Tick', 2).click();
  expect(ticked()).toEqual(['plan']);
  // What is ticked and not saved doesn't go with a press of a key.
  expect(document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }))).toBe(false);
  await expect.poll(() => document.body.textContent).toContain('Discard what you typed?');
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === 'Discard')?.click();
  await expect.poll(() => document.querySelector<HTMLDialogElement>('#zvZaModal')?.open ?? false).toBe(false);
});

test('a document moves to another group once, and what was ticked meanwhile stays', async () => {
  await on._zvZoneAskDocs('Room-1', ['plan']);
  const press = (key: string): boolean =>
    document.querySelector('.za-move')!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  button('move').click();
  press('Escape');
  expect([document.querySelector('.za-move'), document.querySelector<HTMLDialogElement>('#zvZaModal')?.open]).toEqual([null, true]);
  button('move').click();
  press('Enter');
  document.querySelector('.za-move')?.dispatchEvent(new Event('change'));
  await expect.poll(() => asked.filter(({ path }) => path.includes('/group')).length).toBe(1);
  await expect.poll(() => document.querySelector('.za-move')).toBeNull();
  expect(ticked()).toEqual(['plan']);

  // A press on "Save" leaves the box for the name: the picker closes, and stays closed.
  button('move').click();
  document.querySelector('.za-move')!.dispatchEvent(new Event('change'));
  await on._zvZoneAskDocsSave('Room-1');
  expect(asked.at(-1)).toMatchObject({ path: '/api/room/ask/docs', body: { docs: ['plan'] } });
  expect(document.querySelector<HTMLDialogElement>('#zvZaModal')?.open ?? false).toBe(false);
});
