import { beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import type { Served } from '#core/page/testing.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { openBoard, section } from '../testing.ts';

let served: Served;
let boat: TypeDefinition;
const toasts = (): string[] => [...document.querySelectorAll('.toast')].map(({ textContent }) => textContent.trim().replace(/\s+/g, ' '));

beforeEach(async () => {
  section('hull', {
    renderEntity: ({ record, type }) => html`${on._clRenderCard(record, type, undefined, { groups: [] } as never, ['crew'])}`,
  });
  served = await openBoard([{ type: 'hull', enabled: true, x: 1, y: 1, w: 6, h: 1 }]);
  boat = { type: 'boat', fields: ['name', 'status', 'price', 'crew'], fieldTypes: { status: 'pill', price: 'currency' } };
  Object.assign(on, { _edtDef: (type: string) => on._edtDefByType[type] ?? undefined });
  served.answers['/api/entity-types'] = () => ({ ok: true, types: { boat } });
  served.answers['/api/entity-types/boat/card-layout'] = ({ cardLayout }: { cardLayout: CardDesign }) => {
    boat = { ...boat, cardLayout };
    return { ok: true, cardLayout };
  };
});

test('the first field that goes up groups the rest; four are the limit; one comes down again', async () => {
  for (const key of ['crew', 'CREW', 'hull', 'sail']) await on._detPin('boat', key);
  expect(boat.cardLayout).toMatchObject({
    theme: 'record',
    hero: ['status', 'price', 'crew', 'hull'],
    groups: [{ label: 'Details' }, { label: 'Money' }],
  });
  await on._detUnpin('boat', 'Status');
  expect([boat.cardLayout?.hero, on._edtDefByType['boat']?.cardLayout?.hero]).toEqual([
    ['price', 'crew', 'hull'],
    ['price', 'crew', 'hull'],
  ]);
  expect(toasts()).toEqual([
    'Crew is at the top The rest was grouped for you — Design rearranges it.',
    'Already at the top',
    'Hull is at the top',
    'Four is the limit up there Take one down first — hover it and click ×.',
    'Status moved back down',
  ]);
});

test('what can’t be arranged or saved changes nothing', async () => {
  await on._detPin('company', 'x');
  await on._detUnpin('boat', 'status');
  served.answers['/api/entity-types/boat/card-layout'] = { ok: false, error: 'The disk is full.' };
  await on._detPin('boat', 'crew');
  expect([boat.cardLayout, toasts()]).toEqual([
    undefined,
    ['This card cannot be arranged Company and Contact have a designed layout of their own.', 'Could not move that up The disk is full.'],
  ]);
});

test('only the record’s own card can be changed, and none while cards are designed', () => {
  const { record } = on._entityDetailState!;
  const here = (of: object = record, type = 'boat'): unknown => on._edtRefWith({ ...of }, type, on._detCellCtx);
  expect([here(), here({ id: 'b-2' }), here(record, 'ship'), on._detCellCtx()]).toEqual([{ t: 'boat', i: 'b-1' }, null, null, null]);
  on._clS = {} as never;
  expect(here()).toBe(null);
  on._clS = null;
});

test('a lead has no definition of its own, and its fields go up all the same', async () => {
  served.answers['/api/entity-types/lead/card-layout'] = ({ cardLayout }: { cardLayout: CardDesign }) => ({ ok: true, cardLayout });
  for (const key of ['email', 'phone']) await on._detPin('lead', key);
  await on._detUnpin('lead', 'email');
  expect(on._zvCoreCardL?.['lead']?.hero).toEqual(['phone']);
});
