import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { fileNameOf } from './rows.ts';

const served = serve({});
expose({ _entityDetailRefresh: () => {}, _entityOpenLinked: () => {}, _isMirror: () => false, _edtDef: () => undefined });
await import('../second-half.ts');

const fields = ['Seats', '##Sites', 'Town', '##   Sites', 'Rooms, all', 'Doors'];
const deal = {
  ok: true,
  fields,
  values: { Seats: '12', Town: 'Astoria' },
  valuesMeta: { Town: { source: 'zone', who: 'Dana', at: '2026-12-03T10:00:00Z' }, Seats: { source: 'seller' } },
  opportunity: { name: 'Loggers' },
  products: [],
};
const section = SECTION_REGISTRY['pricing_metrics']!;
async function draw(type: string, id: string): Promise<void> {
  const context = { mode: 'entity', type, id } as CardContext;
  Object.assign(context, await section.loadEntity?.(context));
  document.body.insertAdjacentHTML('beforeend', String(section.renderEntity?.(context)));
  section.afterRender?.(context, document);
}
const toasts = (): string => document.getElementById('toasts')?.textContent?.replace(/\s+/g, ' ').trim() ?? '';

beforeEach(() => {
  openFrame();
  served.answers['/api/pricing-metrics'] = deal;
  served.asked.length = 0;
});

test('what leaves a deal’s card is what stands on it, with who answered', async () => {
  await draw('opportunity', 'o1');
  const input = document.querySelector<HTMLInputElement>('[data-k="Rooms, all"]')!;
  input.value = 'a "big" one';
  served.answers['POST /api/pricing-metrics'] = { ok: true };
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await vi.waitFor(() => expect(document.getElementById('pmOppMsg_o1')?.textContent).toBe('Saved'));
  // What the buyer answered since the card was drawn is none of its business.
  const values = { 'Rooms, all': 'a "big" one' };
  expect(served.asked.at(-1)?.body).toEqual({ opportunityId: 'o1', values, source: 'seller' });
  document.querySelector<HTMLInputElement>('[data-k="Town"]')!.value = 'Salem';
  expect((await on._pmRows('opportunity', 'o1'))?.rows).toEqual([
    ['', 'Seats', '12', 'seller', '', ''],
    ['Sites', 'Town', 'Salem', 'you', '', ''],
    ['Sites', 'Rooms, all', 'a "big" one', 'you', '', ''],
    ['Sites', 'Doors', '', '', '', ''],
  ]);
  document.querySelector<HTMLInputElement>('[data-k="Town"]')!.value = 'Astoria';
  expect((await on._pmRows('opportunity', 'o1'))?.rows[1]).toEqual([
    'Sites',
    'Town',
    'Astoria',
    'buyer, in the zone',
    'Dana',
    '2026-12-03',
  ]);
  const files: Blob[] = [];
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => (files.push(file as Blob), 'blob:x'));
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockReturnValue();
  await on._pmExport('opportunity', 'o1');
  vi.restoreAllMocks();
  expect(await files[0]?.text()).toContain('\r\nSites,"Rooms, all","a ""big"" one",you,,\r\n');
  expect(toasts()).toContain('Exported 4 metrics pricing-metrics-loggers.csv');
});

test('an answer that was typed and not saved waits on its deal, and on no other', async () => {
  const doors = (): HTMLInputElement => document.querySelector('[data-k="Doors"]')!;
  await draw('opportunity', 'o2');
  doors().value = '4';
  doors().dispatchEvent(new Event('input'));
  openFrame();
  await draw('opportunity', 'o3');
  expect(doors().value).toBe('');
  openFrame();
  await draw('opportunity', 'o2');
  expect([doors().value, document.getElementById('pmOppMsg_o2')?.textContent]).toEqual(['4', 'Your change is not saved yet.']);
  served.answers['POST /api/pricing-metrics'] = { ok: true };
  doors().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await vi.waitFor(() => expect(document.getElementById('pmOppMsg_o2')?.textContent).toBe('Saved'));
  expect(served.asked.at(-1)?.body).toMatchObject({ opportunityId: 'o2', values: { Doors: '4' } });
  openFrame();
  await draw('opportunity', 'o2');
  expect(doors().value).toBe('');
});

test('the answer to a question that was reworded since stays on the card', async () => {
  served.answers['/api/pricing-metrics'] = { ...deal, values: { Seats: '12', Twon: 'Astoria', Doors: '' } };
  await draw('opportunity', 'o4');
  expect(document.querySelector<HTMLInputElement>('[data-k="Twon"]')?.value).toBe('Astoria');
  expect((await on._pmRows('opportunity', 'o4'))?.rows.slice(4)).toEqual([['No longer asked', 'Twon', 'Astoria', 'you', '', '']]);
});

test.each([
  ['x'.repeat(80), `pricing-metrics-${'x'.repeat(60)}.csv`],
  ['?!', 'pricing-metrics.csv'],
  ['Цены 2027', 'pricing-metrics-цены-2027.csv'],
  ['Cold room, Nº 2 ', 'pricing-metrics-cold-room-nº-2.csv'],
])('the file for %s is called %s', (title, name) => expect(fileNameOf(title)).toBe(name));

test('saving tells how many metrics are kept, or why not, and keeps what was typed', async () => {
  served.answers['/api/pricing-metrics'] = { ok: true, metrics: ['## Site', 'Rooms'], product: { name: 'Logger' } };
  await draw('product', 'p1');
  const text = document.querySelector<HTMLTextAreaElement>('#pmProdTa_p1')!;
  const save = document.createElement('button');
  const said = (): string | null | undefined => document.getElementById('pmProdMsg_p1')?.textContent;
  text.value = '## Site\nRooms\nDoors';
  served.answers['POST /api/pricing-metrics'] = ({ metrics }: { metrics: string[] }) => ({ ok: true, metrics });
  await on._pmProductSave('p1', save);
  expect(said()).toBe('Saved — 2 metrics');
  served.answers['POST /api/pricing-metrics'] = { ok: false };
  await on._pmProductSave('p1', save);
  expect([said(), text.value.length, save.disabled]).toEqual(['save failed', 19, false]);
  served.answers['/api/pricing-metrics'] = undefined;
  await on._pmExport('product', 'p1');
  expect(toasts()).toContain('Nothing to export yet');
});
