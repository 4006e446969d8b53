import { expect, test } from 'vitest';
import { expose } from '#core/page/handlers.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { serve } from '#core/page/testing.ts';
import { _edtDefByType } from '../types.ts';
import { fieldCell } from './account-card.ts';

const served = serve({ '/api/entity-types': { ok: true, types: { boat: { type: 'boat' } } } });
let shared: unknown[] = [];
expose({
  _isMirror: () => false,
  _edtEdit: false,
  _entityExtraKeys: (_: string, record: object) => Object.keys(record),
  openShareAccountModal: (...given: unknown[]) => (shared = given),
});
const section = SECTION_REGISTRY['account']!;

test.each([
  ['tech_stack', 'sql', 'Tech stack: sql'],
  ['leadScore', 84.5, 'Lead score: 84.5/100 cyan'],
  ['LEADSCORE', 39.9, 'Leadscore: 39.9/100 red'],
  ['leadScore', 'hot', 'Lead score: hot'],
  ['crew', 0, 'Crew: 0'],
  ['crew', '', undefined],
  ['crew', [1], undefined],
])('the field %s with %j reads %s', (key, value, expected) => {
  const holder = document.createElement('dl');
  holder.innerHTML = String(fieldCell(key, value) ?? '');
  const tone = [...(holder.querySelector('.toned, .tinted')?.classList ?? [])].filter((name) => !/^(toned|tinted)$/.test(name));
  const read = `${holder.querySelector('dt')?.textContent}: ${[holder.querySelector('dd')?.textContent, ...tone].join(' ')}`;
  expect(holder.childElementCount ? read : undefined).toBe(expected);
});

test('only types that users made have the card; one that is gone from the registry is known to be none', async () => {
  const context = (type: string, record: object = {}): CardContext => ({ type, id: 'b1', record }) as unknown as CardContext;
  expect(await section.loadEntity?.(context('company'))).toEqual({});
  expect([section.headerActions?.(context('contact')), served.asked.length]).toEqual(['', 0]);
  expect([await section.loadEntity?.(context('boat')), await section.loadEntity?.(context('ship'))]).toEqual([
    { entityDef: { type: 'boat' } },
    { entityDef: null },
  ]);
  expect(_edtDefByType['ship']).toBeNull();
  document.body.innerHTML = String(section.headerActions?.(context('boat', { name: 'The "Nautilus"' })));
  Object.assign(window, await import('./account-card.ts'));
  document.querySelector<HTMLElement>('[title^=Share]')?.click();
  expect(shared).toEqual(['boat', 'b1', 'The Nautilus']);
});
