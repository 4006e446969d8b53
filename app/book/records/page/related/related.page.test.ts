import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { fillRows } from '#core/page/late-rows.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { _edtDefByType } from '../types.ts';
import * as card from './card.ts';
import * as chooser from './chooser.ts';
import { _rrColLabel, _rrDefaultKeys, offeredKeys } from './columns.ts';

const redraw = vi.fn(async () => {});
const served = serve({});
expose({ _entityDetailRefresh: redraw, _entityReloadRecord: redraw, _entityOpenLinked: () => {}, ...card, ...chooser });
const section = SECTION_REGISTRY['related_records']!;

const link = (entityType: string, record: { id: string; name: string }): object => ({
  entityType,
  entityId: record.id,
  name: record.name,
  record,
});
async function draw(links: object[], dangling = 0, id = 'c1'): Promise<string[]> {
  served.answers[`/api/entity-links/${id}`] = { ok: true, links, dangling };
  const context = { mode: 'entity', type: 'boat', id, record: { id } } as unknown as CardContext;
  Object.assign(window, { _entityDetailState: context });
  Object.assign(context, await section.loadEntity?.(context));
  document.body.innerHTML = String(section.renderEntity?.(context));
  return [...document.querySelectorAll('th')].map(({ textContent }) => textContent ?? '');
}
const toasts = (): string => document.getElementById('toasts')?.textContent?.replace(/\s+/g, ' ').trim() ?? '';

beforeEach(() => {
  openFrame();
  localStorage.clear();
  served.asked.length = 0;
});

test.each([
  ['companyIndustry', 'company', 'Industry'],
  ['companyIndustry', 'boat', 'Company industry'],
  ['icpScore', 'company', 'Fit score'],
  ['linkedinUrl', 'contact', 'LinkedIn URL'],
  ['tech_stack', 'boat', 'Tech stack'],
  ['@location', 'company', 'Location'],
])('the column %s of a %s is headed %s', (key, type, label) => expect(_rrColLabel(key, type)).toBe(label));

test('a group begins with the columns that its records can fill', async () => {
  expect(_rrDefaultKeys('company', [{ name: 'Harlow', industry: '' }])).toEqual(['@location']);
  expect(_rrDefaultKeys('company', [{ industry: 'Boats' }, { companyRevenue: 0 }])).toEqual(['industry', 'companyRevenue', '@location']);
  expect(_rrDefaultKeys('contact', [{ email: 'a@x.io' }])).toEqual(['email']);
  expect(_rrDefaultKeys('boat', [{ berth: '4' }])).toEqual([]);
  const boat = { id: 'b1', ownerId: 'p1', soldAt: '2026-03-01', VAT: 'DE81', 'Amount paid': '900', format: 'A4' };
  expect(offeredKeys('boat', [boat])).toEqual(['VAT', 'Amount paid', 'format', '@location']);
  _edtDefByType['boat_berth'] = { type: 'boat_berth', label: 'boat_berth', fields: ['name', 'depth', 'pier'] };
  const berth = link('boat_berth', { id: 'b1', name: 'Four', pier: 'North' } as never);
  expect(await draw([berth, link('company', { id: 'c2', name: 'Harlow' })])).toEqual(['Companies1', 'Location', 'Boat berths1', 'Pier']);
});

test('chosen columns hold for this record, or for every one, until none is left', async () => {
  const company = link('company', { id: 'c2', name: 'Harlow', industry: 'Boats' } as never);
  const heads = async (id: string): Promise<string[]> => (await draw([company], 0, id)).slice(1);
  await draw([company]);
  on._rrColsOpen('company');
  on._rrColsUp('@location');
  await on._rrColsSave('company');
  expect([await heads('c1'), await heads('c9')]).toEqual([
    ['Location', 'Industry'],
    ['Industry', 'Location'],
  ]);
  on._rrColsOpen('company');
  for (const key of ['industry', '@location']) on._rrColsTick(key, false);
  document.querySelector<HTMLInputElement>('#rrEverywhere')!.checked = true;
  await on._rrColsSave('company');
  expect(await heads('c9')).toEqual(['Industry', 'Location']);
});

test('of a list of thousands only the rows in view are drawn; the others come in their order', async () => {
  const links = Array.from({ length: 3000 }, (_, at) => link('contact', { id: `p${at}`, name: `Person ${at}` }));
  expect((await draw(links))[0]).toBe('Contacts3,000');
  const names = (): string[] => [...document.querySelectorAll('.related .name')].map(({ textContent }) => textContent);
  expect(names().length).toBeLessThan(100);
  await expect.poll(() => names().length).toBeGreaterThan(20);
  expect(names().length).toBeLessThan(300);
  fillRows(document);
  expect([names().length, names().at(-1), document.querySelectorAll('late-rows, .to-come').length]).toEqual([3000, 'Person 2999', 0]);
});

test('links to records that are gone are counted and cleaned up; a shared view asks for nothing', async () => {
  await draw([], 2);
  expect(document.body.textContent).toContain('2 links lead to records that are gone.');
  served.answers['/api/entity-links/prune'] = { ok: true, pruned: 1 };
  await on._rrPruneDangling('c1');
  expect(toasts()).toContain('1 dangling link removed.');
  served.asked.length = 0;
  expect(await section.loadEntity?.({ mode: 'room', id: 'c1' } as CardContext)).toEqual({ relatedLinks: [], relatedDangling: 0 });
  expect(served.asked).toEqual([]);
});
