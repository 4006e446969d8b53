import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { Served } from '#core/page/testing.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { openBoard } from '../testing.ts';

let served: Served;
const route = '/api/entity-types/boat/card-layout';
const sent = (): unknown[] =>
  served.asked.filter(({ path }) => path === route).map(({ body }) => (body as { cardLayout: unknown }).cardLayout);
const toasts = (): string[] => [...document.querySelectorAll('.toast')].map(({ textContent }) => textContent.trim().replace(/\s+/g, ' '));
const tile = (key: string): HTMLElement => document.querySelector<HTMLElement>(`.cl-board [data-key=${key}][tabindex]`)!;
const press = (key: string, more: KeyboardEventInit = {}): boolean =>
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more }));

beforeEach(async () => {
  // A dialog that has just closed would hand its toasts to the next test's page.
  await expect.poll(() => document.querySelector('dialog:not([open])')).toBeNull();
  served = await openBoard([], 'boat');
  const boat: TypeDefinition = {
    type: 'boat',
    labelSingular: 'Boat',
    fields: ['name', 'status', 'price', 'crew'],
    fieldTypes: { status: 'pill', price: 'currency' },
  };
  Object.assign(on, { _edtDef: (type: string) => on._edtDefByType[type] ?? undefined });
  served.answers['/api/entity-types'] = { ok: true, types: { boat } };
  served.answers[route] = ({ cardLayout }: { cardLayout: CardDesign | null }) => (
    Object.assign(boat, { cardLayout }),
    { ok: true, cardLayout }
  );
  await on._clOpen('boat');
});

test('a card is arranged by the keyboard alone, and drawn so once it is saved', async () => {
  expect(document.activeElement).toBe(tile('status'));
  press('ArrowRight', { shiftKey: true });
  press('ArrowDown');
  tile('crew').focus();
  press('Delete');
  expect([on._clUnplaced(), document.activeElement?.ariaLabel]).toEqual([['crew'], 'Place Crew']);
  await on._clSave();
  const [stored] = sent() as CardDesign[];
  expect([stored?.hero, stored?.groups, on._clS]).toEqual([
    ['status', 'price'],
    [
      { label: 'Details', fields: [] },
      {
        label: 'Money',
        fields: [
          ['status', 4],
          ['price', 4],
        ],
      },
    ],
    null,
  ]);
  expect([on._edtDefByType['boat']?.cardLayout, toasts()]).toEqual([stored, ['Card saved The Boat card is arranged.']]);
});

test('Escape asks before it gives up an arrangement', async () => {
  press('ArrowRight', { shiftKey: true });
  press('Escape');
  await vi.waitFor(() => expect(document.querySelector('#confirmModal')?.textContent).toContain('Discard'));
  document.querySelector<HTMLDialogElement>('#confirmModal')!.close('');
  expect(on._clS?.type).toBe('boat');
});

test('what can’t be stored leaves the designer open; a reset asks first', async () => {
  served.answers[route] = { ok: false, error: 'The disk is full.' };
  await on._clSave();
  expect([toasts(), on._clS?.type]).toEqual([['Could not save The disk is full.'], 'boat']);
  const [notice, save] = ['#toasts .toast', '[onclick="_clSave()"]'].map((one) => document.querySelector(one)!.getBoundingClientRect());
  expect(notice!.top).toBeGreaterThan(save!.bottom);
  served.answers[route] = { ok: true, cardLayout: null };
  for (const answer of ['', 'ok']) {
    const reset = on._clReset();
    await vi.waitFor(() =>
      expect(document.querySelector('#confirmModal')?.textContent).toContain('Go back to the plain field grid for Boat?'),
    );
    document.querySelector<HTMLDialogElement>('#confirmModal')!.close(answer);
    await reset;
  }
  expect([sent().slice(1), on._clS]).toEqual([[null], null]);
  await on._clSave();
  expect(sent()).toHaveLength(2);
});
