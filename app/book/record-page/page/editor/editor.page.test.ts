import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { _lmEnsurePages, type LayoutEntry } from '../../shared/layout.ts';
import { openBoard, section } from '../testing.ts';

const at = (type: string, x: number, y: number, w: number, h = 1): LayoutEntry => ({ type, enabled: true, x, y, w, h, page: 'pg_main' });
const tile = (key: string): HTMLElement => document.querySelector<HTMLElement>(`.lm-tile[data-key=${key}]`)!;
const press = (key: string, act: string): void => tile(key).querySelector<HTMLElement>(`[data-act=${act}]`)?.click();
const cell = (key: string): string => {
  const { x, y, w, h, enabled } = on._layoutMgrState!.layout.find(({ type }) => type === key)!;
  return `${x},${y} ${w}x${h}${enabled ? '' : ' off'}`;
};

async function edit(...cards: LayoutEntry[]): Promise<Awaited<ReturnType<typeof openBoard>>> {
  const board = await openBoard(cards);
  await on.openLayoutManager('boat');
  return board;
}

beforeEach(() => {
  for (const type of ['hull', 'sail', 'log', 'crew']) section(type);
});

afterEach(async () => {
  if (!document.querySelector('.lm-dialog')) return;
  const done = Promise.withResolvers<void>();
  on._layoutMgrState!.onDone = done.resolve;
  await on._lmSave();
  await done.promise;
});

test('buttons size a card: it never reaches into one beside it, and what is below gives way', async () => {
  await edit(at('hull', 1, 1, 5), at('sail', 7, 1, 6), at('log', 1, 2, 6));
  press('hull', 'winc');
  press('hull', 'winc');
  press('hull', 'hinc');
  expect([cell('hull'), cell('sail'), cell('log')]).toEqual(['1,1 6x2', '7,1 6x1', '1,3 6x1']);
  press('hull', 'hdec');
  expect(cell('log')).toBe('1,2 6x1');
  press('sail', 'off');
  expect(cell('sail')).toBe('7,1 6x1 off');
  press('hull', 'off');
  expect(cell('log')).toBe('1,1 6x1');
  on._lmAddCard('hull');
  on._lmAddCard('sail');
  expect([cell('log'), cell('hull'), cell('sail')]).toEqual(['1,1 6x1', '1,2 6x1', '7,1 6x1']);
});

test('a tile is dropped where there is room, else it goes back', async () => {
  await edit(at('hull', 1, 1, 6), at('sail', 7, 1, 6));
  const drop = (key: string, column: number, row: number): void => {
    const grid = document.querySelector<HTMLElement>('.lm-grid')!;
    const [{ left, top, width }, from] = [grid, tile(key)].map((one) => one.getBoundingClientRect()) as [DOMRect, DOMRect];
    // Taken in its middle, it goes where its corner is.
    const at = (x: number, y: number): DragEventInit => ({ bubbles: true, clientX: x + 150, clientY: y + 50 });
    tile(key).dispatchEvent(new DragEvent('dragstart', at(from.left, from.top)));
    grid.dispatchEvent(new DragEvent('drop', at(left + 8 + ((column - 1) * (width - 16)) / 12, top + 8 + (row - 1) * 70)));
  };
  drop('hull', 8, 1);
  expect(cell('hull')).toBe('1,1 6x1');
  drop('hull', 10, 3);
  expect([cell('hull'), on._lmDragKey]).toEqual(['7,3 6x1', null]);
});

test('the list offers what fits the type and is not on the page; a card from another page moves here', async () => {
  section('crew', { fits: ['company'] });
  section('log', { only: 'life' });
  await edit(at('hull', 1, 1, 6));
  const offered = (): string[] =>
    [...document.querySelectorAll('.lm-palette .li')].map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim());
  expect(offered().filter((text) => /hull|sail|crew|log/.test(text))).toEqual(['sail+']);
  on._lmAddCard('sail');
  on._lmAddCard('crew');
  expect([cell('sail'), cell('crew')]).toEqual(['1,2 6x1', '7,2 6x1']);
  _lmEnsurePages(on._layoutMgrState!.layout).push({ id: 'two', label: 'Two' });
  on._lmShowPage('two');
  expect(offered()).toContain('sail+ On another page; moves here');
  on._lmAddCard('sail');
  expect(on._layoutMgrState?.layout.find(({ type }) => type === 'sail')).toMatchObject({ page: 'two', x: 1, y: 1 });
  on._lmToggleAlso('hull', 'two');
  press('hull', 'off');
  expect([tile('hull'), cell('hull')]).toEqual([null, '1,1 6x1']);
  expect(['next_actions', 'crew'].map((type) => [on._cardFitsType(type, 'company'), on._cardFitsType(type, 'boat')])).toEqual([
    [false, true],
    [true, false],
  ]);
});

test('for a shared view only cards are offered that can draw there', async () => {
  await openBoard([at('hull', 1, 1, 6)]);
  expose({ _zvRoomCan: (type: string) => type === 'sail' });
  await on.openLayoutManager('boat', undefined, 'room');
  const offered = [...document.querySelectorAll('.lm-palette .li')].map(({ textContent }) => textContent.trim());
  expect(offered.filter((text) => /hull|sail|crew|log/.test(text))).toEqual(['sail+']);
});

test('without a scope the layout of the window’s mode is edited, and no other is written over', async () => {
  const { asked } = await openBoard([at('hull', 1, 1, 6)]);
  const mode = vi.spyOn(on, '_zvUiMode').mockReturnValue('life');
  await on.openLayoutManager('boat');
  await on._lmSave();
  mode.mockRestore();
  expect(asked.findLast(({ path, body }) => path === '/api/entity-layout' && body)?.body).toMatchObject({ type: 'boat', scope: 'life' });
});

test('the palette of colors stays open while one is chosen', async () => {
  await edit(at('hull', 1, 1, 6));
  tile('hull').focus();
  const accent = tile('hull').querySelector<HTMLInputElement>('input[type=color]')!;
  const clear = tile('hull').querySelector<HTMLElement>('[aria-label="Remove the accent"]')!;
  expect(clear.checkVisibility()).toBe(false);
  accent.value = '#aa0000';
  accent.dispatchEvent(new Event('input'));
  expect([accent.isConnected, clear.checkVisibility(), on._layoutMgrState!.layout[0]?.accent]).toEqual([true, true, '#aa0000']);
  clear.click();
  expect([clear.checkVisibility(), 'accent' in on._layoutMgrState!.layout[0]!]).toEqual([false, false]);
});

test('a title is stored while it is typed, and a failed save says so', async () => {
  const { answers, stored } = await edit(at('hull', 1, 1, 6));
  const title = tile('hull').querySelector<HTMLInputElement>('input[type=text]')!;
  tile('hull').focus();
  title.focus();
  title.value = 'Below the water';
  title.dispatchEvent(new Event('input'));
  const badge = document.getElementById('lmSaveState')!;
  await vi.waitFor(() => expect(badge.textContent).toBe('✓ Saved'));
  expect([stored()[0]?.title, document.activeElement === title]).toEqual(['Below the water', true]);
  const store = answers['POST /api/entity-layout'];
  answers['POST /api/entity-layout'] = { ok: false, error: 'The disk is full.' };
  on._lmSetFold('hull', true);
  await vi.waitFor(() => expect(badge.textContent).toBe('Save failed — retry'));
  await on._lmSave();
  expect(document.querySelector('.lm-dialog')).not.toBeNull();
  document.querySelector<HTMLDialogElement>('.lm-dialog')?.close();
  await vi.waitFor(() =>
    expect([...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent)).toContain('Layout not saved'),
  );
  answers['POST /api/entity-layout'] = store;
  await on.openLayoutManager('boat');
  on._lmSetFold('hull', true);
  await on._lmSave();
  await vi.waitFor(() => expect(document.querySelector('.lm-dialog')).toBeNull());
  expect(stored()[0]?.collapsed).toBe(true);
});
