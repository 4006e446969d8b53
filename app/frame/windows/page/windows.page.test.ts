import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { rowsOf } from '#core/page/kit/selection.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { openedAs } from './opened-as.ts';
import { drawPageChips } from './page-chips.ts';
import { placeOf, windowName } from './pop-window.ts';
import { insideWindow } from './shelf/place.ts';
import { pills } from './shelf/shelf.ts';

openFrame();
const served = serve({ '/api/config': {}, '/api/entity/record': { ok: true, record: { id: 'c/1 x', name: 'Marsvik' } } });
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const toast = (): string =>
  [...document.querySelectorAll('#toasts > :last-child :is(.toast-title, .toast-msg)')].map((line) => line.textContent).join(' — ');
const opened = vi.fn((..._given: unknown[]): Window | null => window);
const labels = (): string[] => pills.map(({ label }) => label);

beforeEach(() => {
  vi.stubGlobal('open', opened.mockReset().mockReturnValue(window));
  document.getElementById('toasts')?.remove();
  document.getElementById('inbComposeOverlay')?.remove();
  pills.length = 0;
});

test('new windows stand beside one another, the seventh back at the first place', () => {
  const screen = { availWidth: 1440, availHeight: 900, availLeft: 100, availTop: 25 };
  expect(placeOf(screen, 0)).toEqual({ width: 893, height: 840, left: 374, top: 45 });
  expect(placeOf(screen, 5)).toMatchObject({ left: 514, top: 185 });
  expect(placeOf(screen, 6)).toEqual(placeOf(screen, 0));
  expect(placeOf({}, 0)).toMatchObject({ width: 893, left: 274 });
});

test.each([
  ['', { role: 'main' }],
  ['?zvwin=inbox', { role: 'inbox', panel: 'inbox' }],
  ['?zvwin=geomap', { role: 'geomap', panel: 'geomap' }],
  [
    '?zvwin=companies&zvrole=records&zvopen=company%3Aa%3Ab',
    { role: 'records', panel: 'companies', record: { type: 'company', id: 'a:b' } },
  ],
  ['?zvwin=inbox&zvrole=composer&zvcompose=1&zvto=a%40b.c', { role: 'composer', panel: 'inbox', composer: { to: 'a@b.c', reply: '' } }],
  ['?zvsplit=contact:c1', { role: 'split', split: { type: 'contact', id: 'c1' } }],
])('the address %s says what a window is for', (search, known) => expect(openedAs(search)).toEqual(known));

test('a record page moves to a window of its own, or stays where the window is refused', async () => {
  await on.goPanel('companies');
  await on._openEntityPage('company', 'c/1 x');
  opened.mockReturnValueOnce(null);
  on._zvPagePopOut();
  expect([on._navCur?.kind, toast()]).toEqual([
    'entity',
    'Could not open a window — This build of the app refused it. This record stays here.',
  ]);
  on._zvPagePopOut();
  expect(opened.mock.lastCall?.slice(0, 2)).toEqual(['/?zvwin=companies&zvrole=records&zvopen=company%3Ac%2F1%20x', 'zvRec_c1x']);
  expect(on._activePanel).toBe('companies');
  expect(windowName('zvPanel_', 'custom:lead')).toBe('zvPanel_customlead');
});

test('a record that another window sends is not covered by a search that was left open', async () => {
  await on._cmdkShow();
  expect(document.getElementById('cmdkOverlay')).not.toBeNull();
  await on._zvBusOpen({ kind: 'entity', entityType: 'company', id: 'c/1 x' });
  expect([document.getElementById('cmdkOverlay'), on._navCur]).toEqual([null, { kind: 'entity', type: 'company', id: 'c/1 x' }]);
});

test('a person and an account can be saved as a card from their page, whatever they are to the user', async () => {
  const withCard = async (type: string): Promise<boolean> => {
    await on._openEntityPage(type, `${type}-1`);
    drawPageChips();
    return document.getElementById('zvPageCardBtn') !== null;
  };
  const shown = [];
  for (const type of ['company', 'partner', 'contact', 'lead', 'opportunity']) shown.push(await withCard(type));
  expect(shown).toEqual([true, true, true, true, false]);
});

test('a reply leaves nothing behind where its window is refused, and old ones are swept', () => {
  const payloads = (): string[] => Object.keys(localStorage).filter((key) => key.startsWith('zovira_popreply_'));
  localStorage.setItem('zovira_popreply_old', JSON.stringify({ at: Date.now() - 2 * 3_600_000 }));
  localStorage.setItem('zovira_popreply_bad', '{');
  localStorage.setItem('zovira_popreply_new', JSON.stringify({ at: Date.now() }));
  opened.mockReturnValueOnce(null);
  expect(on._zvComposeReplyPopOut('h1', 'replyall', 'ann@example.com')).toBe(false);
  expect(payloads()).toEqual(['zovira_popreply_new']);
  expect(on._zvComposeReplyPopOut('h1')).toBe(true);
  const token = new URL(String(opened.mock.lastCall?.[0]), location.href).searchParams.get('zvreply');
  expect(JSON.parse(localStorage.getItem(`zovira_popreply_${token}`) ?? '')).toMatchObject({ hash: 'h1', mode: 'reply', msgs: [] });
  for (const key of payloads()) localStorage.removeItem(key);
});

test('the inbox opens once; a second press brings its window forward', () => {
  const focus = vi.fn();
  opened.mockReturnValue({ closed: false, focus } as unknown as Window);
  const button = Object.assign(document.createElement('button'), { innerHTML: '<b>Pop out</b>' });
  on._zvInboxWinOpen(button);
  on._zvInboxWinOpen(button);
  expect([opened.mock.calls.length, focus.mock.calls.length, button.innerHTML, button.disabled]).toEqual([1, 1, '<b>Pop out</b>', false]);
});

function compose(subject: string, to: string): void {
  const drawer = `<div id="inbComposeOverlay"><input id="inbCmpSubj2" value="${subject}"><input id="inbCmpTo2" value="${to}"><div id="inbCmpBody2" contenteditable="true">Hi Ann,</div><b id="zvGoBigBtn">GO BIG!</b></div>`;
  document.body.insertAdjacentHTML('beforeend', drawer);
}

test('a composer waits on the shelf as it was left, under its subject or its first recipient', async () => {
  // As mail programs copy recipients.
  compose('', 'Weber, Ann <ann@example.com>; ben@example.com');
  const body = document.getElementById('inbCmpBody2')!;
  body.focus();
  getSelection()?.collapse(body.firstChild, 6);
  on._composeMinimize();
  const drawer = document.getElementById('inbComposeOverlay');
  expect([labels(), drawer?.hidden, document.activeElement?.textContent]).toEqual([['ann@example.com'], true, 'ann@example.com']);
  await on._zvDockPress('compose-live');
  expect([labels(), drawer?.hidden, document.activeElement, getSelection()?.anchorOffset]).toEqual([[], false, body, 6]);
  on._composeGoBig();
  expect([drawer?.dataset['big'], document.getElementById('zvGoBigBtn')?.textContent]).toEqual(['1', 'Shrink']);
  on._composeGoBig();
  expect([drawer?.style.width, document.getElementById('zvGoBigBtn')?.textContent]).toEqual(['min(560px, 92vw)', 'GO BIG!']);
});

test('a reply with nothing in it is not kept; a draft that can’t be reached stays on the shelf', async () => {
  vi.stubGlobal('_mailDraftAutosave', async () => '');
  await on._composeMinimizeInline();
  expect([labels(), toast()]).toEqual([[], 'Nothing to keep — The draft was empty, so there is nothing to dock.']);
  vi.stubGlobal('_mailDraftAutosave', async () => '7');
  await on._composeMinimizeInline();
  await on._zvDockPress('draft-7');
  expect([labels(), toast()]).toEqual([['Draft'], 'Could not open the draft']);
  served.answers['/api/auto-drafts'] = { drafts: [{ id: 7, status: 'sent' }] };
  await on._zvDockPress('draft-7');
  expect([labels(), toast()]).toEqual([[], 'Draft not found — It may have been sent or deleted — check the Drafts tab.']);
  // Opened and put aside again, with nothing changed that would have to be saved.
  vi.stubGlobal('_mailDraftAutosave', async () => '');
  vi.stubGlobal('_mailCtx', { draftId: '7' });
  await on._composeMinimizeInline();
  expect(pills.map(({ id }) => id)).toEqual(['draft-7']);
  vi.stubGlobal('_mailCtx', null);
});

test('pills are put in order by dragging, and the page of one opens beside the page', () => {
  for (const label of ['A', 'B', 'C', 'D'])
    on._zvDockAdd(label, 'grid', label, () => {}, label === 'D' ? { split: { type: 'company', id: 'c1' } } : {});
  const drag = (from: string, to: string): void => {
    on._zvDockDragStart(new DragEvent('dragstart'), from);
    on._zvDockDrop(new DragEvent('drop'), to);
  };
  drag('A', 'C');
  expect(labels()).toEqual(['B', 'A', 'C', 'D']);
  drag('D', 'A');
  expect(labels()).toEqual(['B', 'D', 'A', 'C']);
  drag('B', 'gone');
  on._zvSplitZoneDrop('left');
  expect(document.querySelector('.split-pane')).toBeNull();
  on._zvDockDragStart(new DragEvent('dragstart'), 'D');
  on._zvSplitZoneDrop('left');
  expect([labels(), document.querySelector('#zvSplitPane_left iframe')?.getAttribute('src')]).toEqual([
    ['B', 'A', 'C'],
    '/?zvsplit=company%3Ac1',
  ]);
});

test('panes change sides, alone or with each other', () => {
  const shown = (): (string | undefined)[] =>
    ['left', 'right'].map((side) => document.querySelector(`#zvSplitPane_${side} header .grow`)?.textContent);
  on._zvSplitOpen('left', 'company', 'c1', '<One>', 'building');
  on._zvSplitSwap('right');
  expect(shown()).toEqual(['<One>', undefined]);
  on._zvSplitSwap('left');
  expect(shown()).toEqual([undefined, '<One>']);
  on._zvSplitOpen('left', 'company', 'c2', 'Two', 'building');
  on._zvSplitSwap('left');
  expect(shown()).toEqual(['<One>', 'Two']);
  on._zvSplitClose('left');
  on._zvSplitClose('right');
  expect(document.documentElement.className).not.toContain('split');
});

test('the shelf can’t be lost at an edge', () => {
  const view = { width: 1000, height: 700 };
  expect(insideWindow({ x: 5000, y: 5000 }, 300, view)).toEqual({ x: 696, y: 660 });
  expect(insideWindow({ x: -50, y: -50 }, 300, view)).toEqual({ x: 4, y: 4 });
});

test('rows that are copied from a list are cells in dark ink wherever they are pasted, without their boxes and the theme’s ground', async () => {
  const { openTable } = await import('#core/page/kit.ts');
  const place = document.body.appendChild(document.createElement('div'));
  const columns = ['id', 'city'].map((key) => ({ key, label: key, width: 90, write: (row: Record<string, unknown>) => row[key] }));
  const rows = [{ id: 'Marsvik', city: 'Astoria' }];
  openTable(place, { label: 'Companies', columns, rows: rowsOf(rows), empty: html``, selected: () => {} });
  getSelection()?.selectAllChildren(place.querySelector('tbody')!);
  await userEvent.keyboard('{Control>}c{/Control}');
  const letter = document.body.appendChild(document.createElement('textarea'));
  const pasted = new Promise<DataTransfer>((done) =>
    letter.addEventListener('paste', ({ clipboardData }) => {
      const kept = new DataTransfer();
      for (const type of clipboardData!.types) kept.setData(type, clipboardData!.getData(type));
      done(kept);
    }),
  );
  letter.focus();
  await userEvent.keyboard('{Control>}v{/Control}');
  const clipboard = await pasted;
  place.remove();
  letter.remove();
  expect(clipboard.getData('text/plain').trim()).toBe('Marsvik\tAstoria');
  const cell = new DOMParser().parseFromString(clipboard.getData('text/html'), 'text/html').querySelector('td');
  expect([cell?.textContent, cell?.style.color, cell?.style.display]).toEqual(['Marsvik', 'rgb(0, 0, 0)', 'table-cell']);
});
