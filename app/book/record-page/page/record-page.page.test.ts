import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field } from '#core/page/kit.ts';
import { noRecord } from '#book/records/shared/record-routes.ts';
import type { LayoutEntry } from '../shared/layout.ts';
import { cards, openBoard, section } from './testing.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    crew?: string;
  }
}

const at = (type: string, x: number, y: number, w: number, h = 1, more: Partial<LayoutEntry> = {}): LayoutEntry => ({
  type,
  enabled: true,
  x,
  y,
  w,
  h,
  ...more,
});
const card = (key: string): HTMLElement => document.querySelector<HTMLElement>(`.card[data-edkey=${key}]`)!;
const saved = (key: string, stored: LayoutEntry[]): unknown[] => {
  const entry = stored.find(({ type }) => type === key);
  return [entry?.page, entry?.x, entry?.y, entry?.w, entry?.h, entry?.enabled];
};

// The first opening loads the page's code, which takes as long as the machine is busy.
beforeAll(async () => void (await openBoard([])));

beforeEach(() => {
  for (const type of ['hull', 'sail', 'log', 'crew']) section(type);
  on._edInlineEdit = false;
  localStorage.clear();
});

test('all cards load at once; the later one’s value stands however slow the earlier, and a failing one leaves the rest', async () => {
  const slow = Promise.withResolvers<void>();
  const started: string[] = [];
  const show = { renderEntity: ({ crew = 'nobody' }) => html`${crew}` };
  section('hull', { ...show, loadEntity: async () => (started.push('hull'), await slow.promise, { crew: 'Ada' }) });
  section('sail', { ...show, loadEntity: async () => (started.push('sail'), { crew: 'Bo' }) });
  section('log', { ...show, loadEntity: () => (started.push('log'), Promise.reject(new Error('torn'))) });
  section('crew', { renderEntity: () => '' });
  const opened = openBoard([at('hull', 1, 1, 6), at('sail', 7, 1, 6), at('log', 1, 2, 6), at('crew', 7, 2, 6)]);
  await vi.waitFor(() => expect(cards()).toEqual(['', 'Bo', 'Bo']));
  expect(started).toEqual(['hull', 'sail', 'log']);
  slow.resolve();
  await opened;
  expect(cards()).toEqual(['Bo', 'Bo', 'Bo']);
  expect(on._edEmptyCards['crew']).toBe(true);
});

test('each card is drawn when its data comes and leaves the others untouched; one behind another tab holds nothing up', async () => {
  const gates = Object.fromEntries(['hull', 'sail', 'log', 'crew'].map((type) => [type, Promise.withResolvers<void>()]));
  const drawnAgain = vi.fn();
  for (const [type, { promise }] of Object.entries(gates)) {
    section(type, {
      loadEntity: async () => (await promise, { [type]: true }),
      renderEntity: () => (type === 'sail' ? '' : html`${type}`),
    });
  }
  section('hull', { ...on.SECTION_REGISTRY['hull'], afterRender: drawnAgain });
  const pages = { type: '__pages', pages: ['a', 'b'].map((id) => ({ id, label: id })) };
  const [a, b] = [{ page: 'a' }, { page: 'b' }];
  const opened = openBoard([
    at('hull', 1, 1, 6, 1, a),
    at('log', 7, 1, 6, 1, a),
    at('sail', 1, 1, 6, 1, b),
    at('crew', 7, 1, 6, 1, b),
    pages,
  ]);
  const isBusy = (): boolean => document.getElementById('viewEntityDetail')?.ariaBusy === 'true';
  const arrive = (type: string, shown: string[]): Promise<void> => (
    gates[type]?.resolve(),
    vi.waitFor(() => expect(cards()).toEqual(shown))
  );
  await arrive('hull', ['hull', '', '', '']);
  const hull = card('hull');
  expect(isBusy()).toBe(true);
  await arrive('log', ['hull', 'log', '', '']);
  expect([isBusy(), hull.checkVisibility()]).toEqual([false, true]);
  await arrive('crew', ['hull', 'log', '', 'crew']);
  await arrive('sail', ['hull', 'log', 'crew']);
  await opened;
  expect([card('hull') === hull, drawnAgain.mock.calls.length, card('crew').closest('.lane')]).toEqual([true, 1, null]);
});

test('a card that was drawn early gives way to the value of a later one; a page that was left takes no more cards', async () => {
  let slow = Promise.withResolvers<void>();
  const show = { renderEntity: ({ crew = 'nobody' }) => html`${crew}` };
  section('hull', { ...show, loadEntity: async () => ({ crew: 'Ada' }) });
  section('sail', { ...show, loadEntity: async () => (await slow.promise, { crew: 'Bo' }) });
  section('log', show);
  const board = [at('hull', 1, 1, 4), at('sail', 5, 1, 4), at('log', 9, 1, 4)];
  const opened = openBoard(board);
  await vi.waitFor(() => expect(cards()[0]).toBe('Ada'));
  slow.resolve();
  await opened;
  expect(cards()).toEqual(['Bo', 'Bo', 'Bo']);

  slow = Promise.withResolvers<void>();
  const left = openBoard(board);
  await vi.waitFor(() => expect(cards()[0]).toBe('Ada'));
  await openBoard([at('crew', 1, 1, 12)]);
  slow.resolve();
  await left;
  expect(cards()).toEqual(['crew']);
});

test('a card shows once, in its combined card or by itself; one that can’t be drawn says so', async () => {
  section('log', {
    renderEntity: () => {
      throw new Error('torn');
    },
  });
  await openBoard([
    at('hull', 1, 1, 6),
    at('hull', 7, 1, 6),
    at('sail', 1, 2, 6),
    at('group', 1, 3, 12, 3, { id: 'grp1', tabs: ['sail', 'crew'] }),
    at('log', 1, 6, 6),
    at('group', 1, 9, 6, 1, { id: 'none' }),
  ]);
  const sizes = [...document.querySelectorAll<HTMLElement>('.card')].map(({ dataset }) => dataset['edkey']);
  expect(sizes).toEqual(['hull', 'grp1', 'log', 'none']);
  expect(cards().slice(2)).toEqual(['This card could not be drawn.', 'Empty combined card.']);
  const [sail, crew] = document.querySelectorAll<HTMLElement>('[role=tabpanel]');
  document.querySelector<HTMLElement>('[role=tab][data-tab=crew]')?.click();
  expect([sail?.hidden, crew?.hidden]).toEqual([true, false]);
  await on._edRemoveCard('hull');
  expect(cards()).toHaveLength(3);
});

test('a card that this record has no use for has its cell all the same, and keeps it for the others', async () => {
  const { stored } = await openBoard([
    { type: 'hull', enabled: true, h: 2 },
    { type: 'sail', enabled: true, w: 6, when: 'address' },
    { type: 'log', enabled: true, w: 6 },
  ]);
  await vi.waitFor(() =>
    expect(['hull', 'sail', 'log'].map((type) => saved(type, stored()).slice(1, 3))).toEqual([
      [1, 1],
      [1, 3],
      [7, 3],
    ]),
  );
  expect([cards(), card('log').dataset['edpage']]).toEqual([['hull', 'log'], 'Main']);
  // Nobody arranged anything.
  expect(document.getElementById('edEditState')?.textContent).toBe('');
});

test('each page has its tab, which counts what waits on it; a redraw and the way back stay on the page that showed', async () => {
  let waiting = 2;
  const badges = (): Html => html`<i data-tab-badge="${waiting}"></i><i data-tab-badge="x"></i><i data-tab-badge="1"></i>`;
  section('log', { renderEntity: badges });
  const pages = {
    type: '__pages',
    pages: [
      { id: 'a', label: 'Deck' },
      { id: 'b', label: 'Below' },
    ],
  };
  await openBoard([
    at('hull', 1, 1, 12, 1, { page: 'a' }),
    at('log', 1, 1, 12, 1, { page: 'b' }),
    at('sail', 1, 2, 12, 1, { page: 'gone' }),
    pages,
  ]);
  const tabs = [...document.querySelectorAll<HTMLElement>('.ed-page-tab')];
  expect(tabs.map(({ textContent }) => textContent)).toEqual(['Deck', 'Below3']);
  waiting = 0;
  await on._zvCardRefresh(['log']);
  expect(tabs.map(({ textContent }) => textContent)).toEqual(['Deck', 'Below1']);
  expect(cards()).toEqual(['hull', 'sail', '']);
  tabs[1]?.click();
  const shown = (): string | undefined => document.querySelector<HTMLElement>('.ed-page:not([hidden])')?.dataset['page'];
  await on._entityDetailRefresh();
  expect(shown()).toBe('b');

  const [boat, other] = ['b-1', 'b-2'].map((id) => ({ id, name: id }));
  await on._openEntityPage('boat', 'b-2', other);
  expect(shown()).toBe('a');
  on._navSuppress = true;
  await on._openEntityPage('boat', 'b-1', boat);
  on._navSuppress = false;
  expect(shown(), 'the way back leads to the page that was left').toBe('b');
  await on._openEntityPage('boat', 'b-1', boat);
  expect(shown(), 'and a new way to the first').toBe('a');
});

test('what is typed in a card outlives a redraw that another card asked for', async () => {
  let crew = 'Ada';
  section('log', { renderEntity: () => field({ label: 'Weather' }) });
  section('crew', { renderEntity: () => html`${crew}` });
  await openBoard([at('log', 1, 1, 6), at('crew', 7, 1, 6)]);
  const input = card('log').querySelector('input')!;
  input.value = 'fair wind';
  input.focus();
  crew = 'Bo';
  await on._entityDetailRefresh();
  expect([card('log').querySelector('input')?.value, document.activeElement === input, card('crew').textContent]).toEqual([
    'fair wind',
    true,
    expect.stringContaining('Bo'),
  ]);
});

test('whoever types in a card while another still loads goes on typing there', async () => {
  const slow = Promise.withResolvers<void>();
  let typed = 'fair';
  section('log', { renderEntity: () => field({ label: 'Weather', value: typed }) });
  section('crew', { loadEntity: async () => (await slow.promise, { crew: 'Ada' }), renderEntity: ({ crew = '' }) => html`${crew}` });
  const opened = openBoard([at('log', 1, 1, 6), at('crew', 7, 1, 6)]);
  const line = (): HTMLInputElement => card('log').querySelector('input')!;
  // Until the cards have their places, the page keeps them from view.
  await vi.waitFor(() => (line().focus(), expect(document.activeElement).toBe(line())));
  const input = line();
  input.value = typed = 'fair wind';
  input.setSelectionRange(4, 4);
  slow.resolve();
  await opened;
  const now = document.activeElement as HTMLInputElement;
  expect([now.value, now.selectionStart, card('log').contains(now)]).toEqual(['fair wind', 4, true]);
});

test('the page’s Edit fields opens the form of the details card, which nothing cuts off', async () => {
  let editing = false;
  const editFields = (): unknown => {
    editing = !editing;
    (editing ? on._cardEditExpand : on._cardEditShrink)(['hull_details']);
    return on._entityDetailRefresh();
  };
  section('hull_details', { editFields, renderEntity: () => html`${editing ? 'a form' : 'facts'}` });
  await openBoard([at('hull_details', 1, 1, 6), at('sail', 7, 1, 6)]);
  const edit = (): HTMLElement => document.getElementById('edEdit')!;
  edit().click();
  await vi.waitFor(() =>
    expect([card('hull_details').className, card('hull_details').textContent.includes('a form'), edit().ariaPressed]).toEqual([
      'card editing',
      true,
      'true',
    ]),
  );
  edit().click();
  await vi.waitFor(() => expect([card('hull_details').className, edit().ariaPressed]).toEqual(['card', 'false']));
});

test('in Arrange mode a card goes where there is room, and nowhere else', async () => {
  const { stored, asked } = await openBoard([at('hull', 1, 1, 6, 2), at('sail', 7, 1, 6, 2), at('log', 1, 3, 6, 1)]);
  await on._edToggleInline();
  expect(document.querySelector('.ed-page > header')?.textContent).toMatch(/Main\s*3 cards/);
  asked.length = 0;
  await on._edPlaceCard('log', 'pg_main', 8, 2);
  await on._edPlaceCard('log', 'pg_main', 1, 3);
  const corner = card('log').querySelector('[aria-label^=Resize]')!;
  for (const type of ['pointerdown', 'pointerup'])
    corner.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1, clientX: 9, clientY: 9 }));
  expect(asked).toEqual([]);
  await on._edPlaceCard('log', 'pg_main', 11, 3);
  expect(saved('log', stored())).toEqual(['pg_main', 7, 3, 6, 1, true]);
  await on._edRemoveCard('log');
  expect(saved('log', stored())).toEqual(['pg_main', 7, 3, 6, 1, false]);
  expect(card('sail').style.gridArea).toBe('1 / 7 / span 2 / span 6');
});

test('a card moves to another page by its head or by a card there; an empty page says how', async () => {
  const pages = {
    type: '__pages',
    pages: [
      { id: 'a', label: 'Deck' },
      { id: 'b', label: 'Below' },
    ],
  };
  const { stored } = await openBoard([
    at('hull', 1, 1, 6, 1, { page: 'a' }),
    at('sail', 7, 1, 6, 1, { page: 'a', alsoPages: ['b'] }),
    pages,
  ]);
  await on._edToggleInline();
  expect(document.querySelector('.empty')?.textContent).toBe('Empty page — drop a card’s Move here.');
  await on._edMoveCardToPage('sail', 'b');
  expect(saved('sail', stored())).toEqual(['b', 1, 1, 6, 1, true]);
  await on._edMoveCard('hull', 'sail');
  expect(stored().map(({ type, page }) => `${type} ${page ?? ''}`)).toEqual(['__pages ', 'hull b', 'sail b']);
  expect(stored().at(-1)?.alsoPages).toEqual([]);
});

test('a layout that can’t be stored stays on screen and says so', async () => {
  const { answers, stored } = await openBoard([at('hull', 1, 1, 6), at('sail', 7, 1, 6)]);
  const store = answers['POST /api/entity-layout'];
  await on._edToggleInline();
  answers['POST /api/entity-layout'] = { ok: false, error: 'The disk is full.' };
  await on._edPlaceCard('sail', 'pg_main', 1, 2);
  const badge = document.getElementById('edEditState')!;
  expect([badge.textContent, card('sail').dataset['edkey'], card('sail').style.gridRow]).toEqual([
    'Save failed — retry',
    'sail',
    '2 / span 1',
  ]);
  answers['POST /api/entity-layout'] = store;
  badge.querySelector('button')?.click();
  await vi.waitFor(() => expect(badge.textContent).toBe('✓ Saved'));
  expect(saved('sail', stored())).toEqual(['pg_main', 1, 2, 6, 1, true]);
});

test('while an edit is on its way, the end of an earlier save doesn’t call it saved', async () => {
  const { answers } = await openBoard([at('hull', 1, 1, 6), at('sail', 7, 1, 6)]);
  await on._edToggleInline();
  const store = answers['POST /api/entity-layout'];
  const waiting = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  let came = 0;
  answers['POST /api/entity-layout'] = async () => (await waiting[came++]?.promise, { ok: true });
  const edits = [2, 3].map((row) => on._edPlaceCard('sail', 'pg_main', 1, row));
  waiting[0]?.resolve();
  await vi.waitFor(() => expect(came).toBe(2));
  await new Promise((soon) => setTimeout(soon, 50));
  const badge = (): string | null => document.getElementById('edEditState')!.textContent;
  expect(badge()).toBe('Saving…');
  waiting[1]?.resolve();
  await vi.waitFor(() => expect(badge()).toBe('✓ Saved'));
  await Promise.all(edits);
  answers['POST /api/entity-layout'] = store;
});

test('a page takes over how another window arranged its cards', async () => {
  const { answers, asked } = await openBoard([at('hull', 1, 1, 6), at('sail', 7, 1, 6)]);
  asked.length = 0;
  on._zvDataApply(new Set(['entity_def']));
  await vi.waitFor(() => expect(asked.map(({ path }) => path)).toContain('/api/entity-layout'));
  const read = answers['GET /api/entity-layout'];
  answers['GET /api/entity-layout'] = { ok: true, layout: [at('hull', 1, 1, 6), at('sail', 7, 1, 6, 1, { enabled: false })] };
  on._zvDataApply(new Set(['entity_def']));
  await vi.waitFor(() => expect(cards()).toEqual(['hull']));
  await on._edToggleInline();
  answers['GET /api/entity-layout'] = read;
  on._zvDataApply(new Set(['entity_def']));
  await vi.waitFor(() => expect(cards()).toEqual(['hull', 'sail']));
});

test('a layout that can’t be read now is as it was, so that no edit stores another in its place', async () => {
  const { answers } = await openBoard([at('hull', 1, 1, 6), at('sail', 7, 1, 6)]);
  const read = answers['GET /api/entity-layout'];
  answers['GET /api/entity-layout'] = { ok: false, error: 'zovira does not answer right now.' };
  await on._entityDetailRefresh();
  expect(cards()).toEqual(['hull', 'sail']);
  await on.saveEntityLayout(on._entityDetailState!.type, [at('hull', 1, 1, 6), at('sail', 7, 1, 6, 1, { enabled: false })]);
  await on._entityDetailRefresh();
  expect(cards()).toEqual(['hull']);
  answers['GET /api/entity-layout'] = read;
});

test('a form comes with its card, never by a change of that card alone, whose lines the form would replace', async () => {
  const form = (): boolean => on._cardEditing('hull_details') !== undefined;
  section('hull_details', { editFields: () => {}, renderEntity: () => html`${form() ? 'a form' : 'facts'}` });
  await openBoard([at('hull_details', 1, 1, 6)]);
  on._cardEditExpand(['hull_details']);
  await on._zvCardRefresh(['hull_details']);
  expect(cards()).toEqual(['facts']);
  await on._entityDetailRefresh();
  expect(cards()).toEqual(['a form']);
  on._cardEditShrink(['hull_details']);
});

test('a form that is being typed in goes along when its card is moved to another page elsewhere', async () => {
  section('hull_details', { editFields: () => {}, renderEntity: () => html`<input name="knots" value="7" />` });
  const { answers } = await openBoard([at('hull_details', 1, 1, 6)]);
  on._cardEditExpand(['hull_details']);
  await on._entityDetailRefresh();
  const input = card('hull_details').querySelector('input')!;
  input.value = '9';
  const pages = { type: '__pages', pages: ['a', 'b'].map((id) => ({ id, label: id })) };
  const read = answers['GET /api/entity-layout'];
  answers['GET /api/entity-layout'] = { ok: true, layout: [at('hull_details', 1, 1, 6, 1, { page: 'b' }), pages] };
  await on._entityDetailRefresh();
  answers['GET /api/entity-layout'] = read;
  expect([document.querySelectorAll('.ed-page-tab').length, card('hull_details').querySelector('input')]).toEqual([2, input]);
  on._cardEditShrink(['hull_details']);
});

test('a change of what one card alone shows redraws that card, any other the whole page', async () => {
  const drawn: string[] = [];
  for (const type of ['hull', 'sail'])
    section(type, { recordFields: type === 'hull' ? ['knots'] : [], renderEntity: () => (drawn.push(type), html`${type}`) });
  const { answers } = await openBoard([at('hull', 1, 1, 6), at('sail', 7, 1, 6)]);
  const { type, id, record } = on._entityDetailState!;
  const write = async (fields: object, wanted: string[]): Promise<void> => {
    drawn.length = 0;
    answers[`GET /api/entity/${type}/${id}`] = { ok: true, record: { ...record, ...fields } };
    on._zvDataApply(new Set([type]));
    await vi.waitFor(() => expect(drawn.toSorted()).toEqual(wanted));
  };
  await write({ knots: 7 }, ['hull']);
  await write({ knots: 7, name: 'Ran' }, ['hull', 'sail']);
});

test('an answer from before a save, which comes after it, doesn’t show what was', async () => {
  const { answers } = await openBoard([at('hull', 1, 1, 6)]);
  const { type, id, record } = on._entityDetailState!;
  const [path, early] = [`GET /api/entity/${type}/${id}`, Promise.withResolvers<object>()];
  answers[path] = () => early.promise;
  const reading = on._entityReloadRecord();
  answers[path] = { ok: true, record: { ...record, name: 'Ran' } };
  answers['POST /api/entity/boat'] = { ok: true };
  await fetch('/api/entity/boat', { method: 'POST', body: '{}' });
  early.resolve({ ok: true, record });
  await reading;
  expect(on._entityDetailState?.record['name']).toBe('Ran');
});

test('what the reader unfolded in a card stays open when it is drawn anew, by itself or with its page', async () => {
  let touches = 1;
  const fold = (name: string, count: number): Html => html`<details><summary>${name} ${count}</summary>${count}</details>`;
  section('log', { renderEntity: () => html`${fold('Notes', 1)}${fold('Every touch', touches)}` });
  await openBoard([at('log', 1, 1, 6)]);
  const open = (): string[] => [...card('log').querySelectorAll('details[open]')].map(({ textContent }) => textContent);
  card('log').querySelectorAll('details')[1]!.open = true;
  touches = 2;
  await on._zvCardRefresh(['log']);
  expect(open()).toEqual(['Every touch 22']);
  touches = 3;
  await on._entityDetailRefresh();
  expect(open()).toEqual(['Every touch 33']);
});

test('the head follows what is logged and won while the page is open', async () => {
  const { answers } = await openBoard([at('hull', 1, 1, 6)]);
  answers['/api/entity-signals'] = { ok: true, lastContactedAt: '2026-12-29T11:14:00Z' };
  on._zvDataApply(new Set(['activity']));
  await vi.waitFor(() => expect(on._entityDetailState?.signals).toMatchObject({ lastContactedAt: '2026-12-29T11:14:00Z' }));
});

test('a page whose record was deleted elsewhere says so, so that nothing is typed onto it', async () => {
  const { answers } = await openBoard([at('hull', 1, 1, 6)]);
  const { type, id } = on._entityDetailState!;
  answers[`GET /api/entity/${type}/${id}`] = { ok: false, error: noRecord };
  on._zvDataApply(new Set([type]));
  const shown = (): string | null | undefined => document.getElementById('viewEntityDetail')?.textContent;
  await vi.waitFor(() => expect(shown()).toContain(noRecord));
  await on._openEntityPage(type, id, { name: 'As a link still has it' });
  expect(shown()).toBe(`${noRecord}Go back`);
  // One that could not be read may well be there.
  answers[`GET /api/entity/${type}/${id}`] = { ok: false, error: 'The disk is full.' };
  await on._openEntityPage(type, id);
  expect(shown()).toBe('The disk is full.Try again');
});

test('a record opens at its top, however far the last one was scrolled', async () => {
  section('long', { renderEntity: () => html`<p style="height:3000px"></p>` });
  const { answers } = await openBoard([at('long', 1, 1, 6)]);
  for (const id of ['near', 'far']) answers[`GET /api/entity/boat/${id}`] = { ok: true, record: { id, name: id } };
  await on._openEntityPage('boat', 'near');
  const { mountEl } = on._entityDetailState!;
  mountEl!.style.cssText = 'height:200px;overflow:auto';
  mountEl!.scrollTop = 300;
  expect(mountEl!.scrollTop).toBe(300);
  await on._openEntityPage('boat', 'far');
  expect([on._entityDetailState?.id, mountEl!.scrollTop]).toEqual(['far', 0]);
});

test('a record that was merged into another leads to that one, which takes its place on the way back', async () => {
  const { answers } = await openBoard([at('hull', 1, 1, 6)]);
  const { type, id, record } = on._entityDetailState!;
  answers[`GET /api/entity/${type}/twin`] = { ok: false, error: noRecord, into: id };
  answers[`GET /api/entity/${type}/${id}`] = { ok: true, record };
  on._navRetype = vi.fn();
  await on._openEntityPage(type, 'twin', { name: 'As a list still has it' });
  expect(on._entityDetailState).toMatchObject({ type, id, record });
  expect(on._navRetype).toHaveBeenCalledWith(type, id);
  // A partner that was made a customer has its id there.
  answers['GET /api/entity/partner/c-1'] = { ok: false, error: noRecord };
  answers['GET /api/entity/company/c-1'] = { ok: true, record: { id: 'c-1', companyName: 'Harlow' } };
  await on._openEntityPage('partner', 'c-1');
  expect(on._entityDetailState).toMatchObject({ type: 'company', id: 'c-1' });
});

test('a card that had nothing to show comes onto the page once it has', async () => {
  let aboard = '';
  const crew = { loadEntity: async () => ({ crew: aboard }), renderEntity: ({ crew = '' }) => crew && html`${crew}`, tables: ['sailor'] };
  section('crew', crew);
  await openBoard([at('hull', 1, 1, 6), at('crew', 7, 1, 6)]);
  expect(cards()).toEqual(['hull']);
  aboard = 'Ada';
  on._zvDataApply(new Set(['sailor']));
  await vi.waitFor(() => expect(cards()).toEqual(['hull', 'Ada']));
});

test('what was typed in a card stays when what it shows changes elsewhere', async () => {
  let aboard = 'Ada';
  const ticks = html`<input type="checkbox" value="Ada" /><input type="checkbox" value="Bo" checked />`;
  const draw = ({ crew = '' }) => html`<input aria-label="Find" /><input aria-label="Captain" value="${crew}" /><p>${crew}</p>${ticks}`;
  section('crew', { loadEntity: async () => ({ crew: aboard }), renderEntity: draw, tables: ['sailor'] });
  await openBoard([at('crew', 1, 1, 6)]);
  for (const box of document.querySelectorAll<HTMLElement>('[data-edkey=crew] [type=checkbox][value]')) box.click();
  const lines = (): HTMLInputElement[] => [...document.querySelectorAll<HTMLInputElement>('[data-edkey=crew] input[aria-label]')];
  for (const line of lines()) line.value = 'Bo';
  const searched: unknown[] = [];
  document.addEventListener('input', ({ target }) => searched.push((target as Element).ariaLabel));
  aboard = 'Cy';
  on._zvDataApply(new Set(['sailor']));
  await vi.waitFor(() => expect(document.querySelector('[data-edkey=crew] p')?.textContent).toBe('Cy'));
  await vi.waitFor(() => expect(lines().map(({ value }) => value)).toEqual(['Bo', 'Cy']));
  expect(searched).toEqual(['Find']);
  const ticked = document.querySelectorAll<HTMLInputElement>('[data-edkey=crew] :checked');
  expect([...ticked].map(({ value }) => value)).toEqual(['Ada']);
});

test('a change that comes while the cards still load is shown, whatever they were told before it', async () => {
  let aboard = 'Ada';
  const [asked, slow] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const loadEntity = async (): Promise<object> => {
    const crew = aboard;
    asked.resolve();
    await slow.promise;
    return { crew };
  };
  section('crew', { loadEntity, renderEntity: ({ crew = '' }) => html`${crew}`, tables: ['sailor'] });
  const opened = openBoard([at('crew', 1, 1, 6)]);
  await asked.promise;
  aboard = 'Bo';
  on._zvDataApply(new Set(['sailor']));
  slow.resolve();
  await opened;
  await vi.waitFor(() => expect(cards()).toEqual(['Bo']));
});

test('a folded card keeps its cell and stays folded for this reader', async () => {
  await openBoard([at('hull', 1, 1, 6), at('sail', 7, 1, 6, 1, { collapsed: true })]);
  const press = (key: string): void => card(key).querySelector<HTMLElement>('.fold')?.click();
  expect([card('hull').dataset['folded'], card('sail').dataset['folded']]).toEqual(['0', '1']);
  press('hull');
  press('sail');
  expect(card('sail').getAttribute('style')).toBe(card('sail').dataset['styleopen']);
  expect(JSON.parse(localStorage.getItem('zv_card_fold') ?? '')).toEqual({ 'boat/hull': true, 'boat/sail': false });
  await on._entityDetailRefresh();
  expect([
    card('hull').querySelector('.fold')?.textContent,
    card('hull').querySelector<HTMLElement>('[data-cardbody]')?.hidden,
    card('sail').dataset['folded'],
  ]).toEqual(['▸', true, '0']);
});

test('a card that was folded as its page was drawn can be made taller once it is open', async () => {
  section('keel', { renderEntity: () => html`<div style="height:2000px">keel</div>` });
  await openBoard([{ type: 'keel', enabled: true, w: 4, h: 1, collapsed: true }]);
  // The styles that hold a card to its height are not part of a test.
  card('keel').querySelector<HTMLElement>('[data-cardbody]')!.style.cssText = 'height:80px;overflow:auto';
  expect(card('keel').hasAttribute('data-more')).toBe(false);
  card('keel').querySelector<HTMLElement>('.fold')?.click();
  expect(card('keel').hasAttribute('data-more')).toBe(true);
});

test('a folded card shows what it holds while it is open large, and is folded again in its place', async () => {
  section('mast');
  await openBoard([at('mast', 1, 1, 6, 1, { collapsed: true })]);
  const body = (): HTMLElement => card('mast').querySelector('[data-cardbody]')!;
  const opens = card('mast').querySelector<HTMLElement>('.size button')!;
  opens.focus();
  on._cardDrawerOpen(opens);
  expect(body().checkVisibility()).toBe(true);
  on._cardDrawerClose();
  expect(document.activeElement).toBe(opens);
  expect([body().hidden, card('mast').style.height]).toEqual([true, 'auto']);
});

test('a card that is open large is the same element, and there is one of it after a redraw', async () => {
  let crew = 'Ada';
  section('crew', { renderEntity: () => html`${crew}` });
  await openBoard([at('crew', 1, 1, 6), at('hull', 7, 1, 6)]);
  const before = card('crew');
  on._cardDrawerOpen(before.querySelector('.size button')!);
  expect([on._zvDrawer?.card, before.closest('dialog')?.open]).toEqual([before, true]);
  crew = 'Bo';
  await on._entityDetailRefresh();
  await vi.waitFor(() => expect(on._zvDrawer?.card.textContent).toContain('Bo'));
  on._cardDrawerClose();
  on._cardDrawerClose();
  expect([document.querySelectorAll('[data-edkey=crew]').length, document.querySelector('dialog'), cards()]).toEqual([
    1,
    null,
    ['Bo', 'hull'],
  ]);
});

test('Escape puts a card that is open large back, also while a tip is in view', async () => {
  section('crew');
  await openBoard([at('crew', 1, 1, 6), at('hull', 7, 1, 6)]);
  const tip = document.body.appendChild(document.createElement('div'));
  tip.popover = 'manual';
  on._cardDrawerOpen(card('crew').querySelector('.size button')!);
  tip.showPopover();
  await userEvent.keyboard('{Escape}');
  await vi.waitFor(() => expect([cards(), document.querySelector('dialog')]).toEqual([['crew', 'hull'], null]));
  tip.remove();
});

test('a card that is open large shows at once what is added to it, and what is typed there stays', async () => {
  let crew = 'Ada';
  section('crew', {
    tables: ['sailor'],
    loadEntity: async () => ({ crew }),
    renderEntity: (context) => html`<input aria-label="Somebody new" />${Reflect.get(context, 'crew')}`,
  });
  await openBoard([at('crew', 1, 1, 6), at('hull', 7, 1, 6)]);
  on._cardDrawerOpen(card('crew').querySelector('.size button')!);
  const box = (): HTMLInputElement => on._zvDrawer!.card.querySelector('input')!;
  box().focus();
  expect(on._zvDataBusy()).toBe(false);
  crew = 'Ada and Bo';
  on._zvDataApply(new Set(['sailor']));
  await vi.waitFor(() => expect(on._zvDrawer?.card.textContent).toContain('Ada and Bo'));
  expect(document.activeElement).toBe(box());
  box().value = 'Cy';
  expect(on._zvDataBusy()).toBe(true);
  on._cardDrawerClose();
  expect(cards()).toEqual(['Ada and Bo', 'hull']);
});

test('a combined card follows what changes in each of its tabs', async () => {
  let crew = 'Ada';
  section('crew', {
    tables: ['sailor'],
    loadEntity: async () => ({ crew }),
    renderEntity: (context) => html`${Reflect.get(context, 'crew')}`,
  });
  await openBoard([at('group', 1, 1, 6, 2, { id: 'grp_1', tabs: ['hull', 'crew'] })]);
  const tab = (name: string): string | undefined => card('grp_1').querySelector(`[role=tabpanel][data-tab=${name}]`)?.textContent.trim();
  expect([tab('hull'), tab('crew')]).toEqual(['hull', 'Ada']);
  crew = 'Bo';
  on._zvDataApply(new Set(['sailor']));
  await vi.waitFor(() => expect([tab('hull'), tab('crew')]).toEqual(['hull', 'Bo']));
});

test('a card grows to what it holds and pushes those below it; then it takes its old height again', async () => {
  section('log', { renderEntity: () => html`<div style="height:500px"></div>` });
  const { stored } = await openBoard([at('log', 1, 1, 6, 2), at('hull', 1, 3, 6, 1), at('sail', 7, 1, 6, 2)]);
  const grow = (key: string): Promise<void> => on._cardGrowToggle(card(key).querySelector('.size button:last-child')!);
  await grow('log');
  expect([saved('log', stored())[4], saved('hull', stored())[2], saved('sail', stored())[2]]).toEqual([7, 8, 1]);
  await grow('log');
  expect([saved('log', stored())[4], saved('hull', stored())[2]]).toEqual([2, 3]);
  await grow('sail');
  expect(saved('sail', stored())[4]).toBe(6);
});

test('where a record has no card for a lane, the next one takes its room', async () => {
  let brief = '';
  section('brief', { renderEntity: () => on._raw(brief) });
  section('asked');
  const place = { enabled: true, y: 1, h: 4 };
  const spans = async (): Promise<string[]> => {
    await openBoard([
      { type: 'brief', x: 1, w: 7, ...place },
      { type: 'asked', x: 8, w: 5, ...place },
    ]);
    return [...document.querySelectorAll<HTMLElement>('.lane')].map(({ style }) => style.gridColumn);
  };
  expect(await spans()).toEqual([]);
  brief = '<p>Known</p>';
  expect(await spans()).toEqual(['1 / span 7', '8 / span 5']);
});

test('in a narrow page a lane that holds others has their cards under one another', async () => {
  for (const type of ['brief', 'asked', 'log']) section(type);
  await openBoard([at('brief', 1, 1, 5, 4), at('asked', 6, 1, 4, 4), at('hull', 10, 1, 3, 4), at('log', 1, 5, 6, 2)]);
  const page = document.getElementById('viewEntityDetail')!;
  const places = (width: number): number[] => {
    page.style.width = `${width}px`;
    return ['brief', 'asked', 'log', 'hull'].map((key) =>
      Math.round(card(key).getBoundingClientRect().left - page.getBoundingClientRect().left),
    );
  };
  const [brief, asked, log, hull] = places(1200);
  expect([log, asked! > brief!, hull! > asked!]).toEqual([brief, true, true]);
  expect(new Set(places(800)).size).toBe(2);
});

test('arranging ends with Escape, and with the record on which it began', async () => {
  await openBoard([at('hull', 1, 1, 6)]);
  on._edInlineEdit = false;
  await on._edToggleInline();
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(on._edInlineEdit).toBe(false);
  await on._edToggleInline();
  await on._openEntityPage('boat', 'b-2', { id: 'b-2', name: 'Tern' });
  expect(on._edInlineEdit).toBe(false);
});

test('an account’s documents are led to in a folded combined card on another page, and asked for where there is no such card', async () => {
  for (const type of ['documents', 'notes']) section(type);
  const combined: LayoutEntry = at('group', 1, 1, 6, 3, { id: 'g1', page: 'b', tabs: ['notes', 'documents'], collapsed: true });
  await openBoard([at('hull', 1, 1, 6), combined, { type: '__pages', pages: ['a', 'b'].map((id) => ({ id, label: id })) }], 'company');
  const documents = document.getElementById('companyPaneDocs')!;
  expect(documents.checkVisibility()).toBe(false);
  on.switchCompanyTab('docs');
  expect([documents.textContent, documents.checkVisibility()]).toEqual(['documents', true]);
  on.switchCompanyTab('opps');
  expect(document.querySelector('.toast')?.textContent).toContain('switch on Opportunities');
});

test('a meeting is prepared under its whole name', async () => {
  await openBoard([]);
  const opened = vi.fn(() => Promise.resolve());
  on._zvOpenMeetingPrep = opened;
  on._zvNeedsOpenPrep('m1|Quill | Harlow|2026-02-03T09:00Z');
  expect(opened).toHaveBeenCalledWith(expect.objectContaining({ meetingId: 'm1', title: 'Quill | Harlow', when: '2026-02-03T09:00Z' }));
});

test('what the agents found names its account, once the user has gone on to another', async () => {
  const { answers } = await openBoard([]);
  answers['/api/qvl/run-account'] = { ok: true, qvl: { proposals: 2, jobs: {} } };
  on._navCur = { kind: 'entity', type: 'boat', id: 'b-1' };
  await on._zvNeedsRunAgents('boat', 'b-1');
  const told = (): string => [...document.querySelectorAll('.toast')].map(({ textContent }) => textContent).join();
  expect(told()).toContain('2 new for this account');
  const running = on._zvNeedsRunAgents('boat', 'b-1');
  on._navCur = { kind: 'entity', type: 'boat', id: 'b-2' };
  await running;
  expect(told()).toContain('2 new for Nautilus');
});
