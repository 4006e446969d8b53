import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { openMenus, serve } from './testing.ts';

const served = serve({
  '/api/config': { userName: 'Elin Hale' },
  'POST /api/config': { ok: true },
  '/api/apps/open': { ok: false, error: 'There is no such application.' },
});
vi.spyOn(console, 'debug').mockReturnValue();
await page.viewport(1280, 800);
vi.stubGlobal('_chatUnreadRoomCount', () => 12);
await openMenus(['summary', 'inbox', 'companies', 'allcontacts', 'activities', 'shared-accounts', 'config', 'bills', 'home']);
await vi.waitFor(() => expect(on._activePanel).toBe('summary'));

const labels = (place: string): string[] =>
  [...document.querySelectorAll<HTMLElement>(`#${place} > *`)].map(
    (item) => item.ariaLabel ?? (item.querySelector('.nav-label')?.textContent || '—'),
  );
const saved = (): unknown => served.asked.findLast(({ body }) => body)?.body;
const toast = (): string => document.querySelector('#toasts > :last-child .toast-title')?.textContent ?? '';

beforeEach(() => {
  served.asked.length = 0;
});

test('each bar shows its pages that exist, with lines between groups alone', () => {
  expect(labels('topNav')).toEqual(['Dashboard', 'Inbox']);
  expect(labels('leftNav')).toEqual(['Companies', 'Contacts', '—', 'Activities', '—', 'Shares']);
  expect(document.querySelector('#leftNav .chatNavBadge')?.textContent).toBe('12');
  expect([labels('topIcons'), labels('footerMenu')]).toEqual([['Calendar'], ['Settings']]);
});

test('a screen reader hears which page has come into view, and the name of a record that took long to read', async () => {
  const told = (): unknown => document.querySelector('[role=status]#pageShown')?.textContent;
  await on.goPanel('companies');
  await expect.poll(told).toBe('Companies');
  on._navTrack({ kind: 'entity', type: 'company', id: 'slow' });
  on.trackRecentView({ type: 'company', id: 'slow', label: 'Marsvik Seafood' });
  await expect.poll(told).toBe('Marsvik Seafood');
  on._pruneRecentlyViewed('company', 'slow');
});

test('Back and Forward go over the pages as a browser does', async () => {
  for (const page of ['inbox', 'companies', 'inbox', 'activities']) await on.goPanel(page);
  expect(on._navGoBack() && on._navGoBack()).toBe(true);
  expect([on._activePanel, on._navLocLabel(on._navFwd.at(-1))]).toEqual(['companies', 'Inbox']);
  on._navGoFwd();
  expect(on._activePanel).toBe('inbox');
  await on.goPanel('config');
  expect(on._navGoFwd()).toBe(false);
  expect(document.querySelector('#footerMenu [aria-current=page]')?.textContent).toBe('Settings');
});

test('a record that was opened first leads back to the last page the user chose', async () => {
  on._navStack.length = 0;
  on._navTrack({ kind: 'entity', type: 'company', id: 'c1' });
  on._navStack.length = 0;
  expect([on._navLocLabel(on._navCur), on._navGoBack(), on._activePanel]).toEqual(['Company', true, 'config']);
  expect(on._navGoBack()).toBe(false);
});

test('no way leads back to a record that was deleted, or to a page that the mode lacks', async () => {
  await on.goPanel('activities');
  for (const id of ['c1', 'c2']) on._navTrack({ kind: 'entity', type: 'company', id });
  await on.goPanel('companies');
  on._pruneRecentlyViewed('company', ['c1', 'c2']);
  await on.goPanel('config');
  on._zvModeSet('life');
  const back = (): string => (on._navGoBack() ? on._activePanel : 'nowhere');
  expect([back(), back()]).toEqual(['home', 'activities']);
  on._zvModeSet('work');
});

test('one swipe makes one step, and a table that scrolls sideways keeps its own', async () => {
  await on.goPanel('inbox');
  await on.goPanel('companies');
  const swipe = (deltaX: number, at: Element = document.body): boolean =>
    at.dispatchEvent(new WheelEvent('wheel', { deltaX, bubbles: true }));
  const table = document.createElement('div');
  table.innerHTML = '<p style="width:900px">wide</p>';
  table.style.cssText = 'width:100px;overflow-x:auto';
  document.body.append(table);
  swipe(-400, table);
  swipe(-100);
  expect(on._activePanel).toBe('companies');
  const answer = on.showConfirm('Sure?');
  for (let step = 0; step < 9; step++) swipe(-100);
  expect(on._activePanel).toBe('companies');
  document.getElementById('confirmOkBtn')?.click();
  await answer;
  for (let step = 0; step < 9; step++) swipe(-100);
  expect(on._activePanel).toBe('inbox');
  table.remove();
});

test('an item is moved, hidden and brought back from its own menu, by keyboard alone', async () => {
  document.querySelector<HTMLElement>('#leftNav [data-nav-id=allcontacts]')?.focus();
  await userEvent.keyboard('{ArrowUp}');
  expect(document.activeElement?.textContent).toBe('Companies');
  document.activeElement?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
  expect(document.activeElement?.closest('#zvNavCtx')).not.toBeNull();
  await userEvent.keyboard('move d{Enter}');
  expect(labels('leftNav').slice(0, 3)).toEqual(['Contacts', 'Companies', '—']);
  const choose = async (id: string, keys: string): Promise<void> => {
    document.querySelector(`[data-nav-id=${id}]`)?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
    await userEvent.keyboard(keys);
  };
  // Over the pages between that have no button here, and over the line.
  await choose('companies', 'mm{Enter}');
  expect(labels('leftNav').slice(0, 4)).toEqual(['Contacts', '—', 'Companies', 'Activities']);
  await choose('companies', 'm{Enter}');
  await choose('inbox', '{End}');
  expect(document.getElementById('zvNavCtx')?.textContent).not.toContain('Hide');
  await userEvent.keyboard('{Escape}');
  on._zvNavHide('companies', 'mode');
  expect(labels('leftNav')[1]).toBe('—');
  expect([toast(), saved()]).toEqual([
    'Hidden from menu',
    { navItems: expect.arrayContaining([expect.objectContaining({ id: 'companies', hiddenWork: true })]) },
  ]);
  served.asked.length = 0;
  on._zvNavHide('nobody');
  expect(served.asked).toEqual([]);
});

test('pages without room in the footer wait in a menu at its end', async () => {
  await page.viewport(500, 800);
  await on.saveNavPlacement('footer');
  document.querySelector<HTMLElement>('#footerMenu [data-nav-more]')?.click();
  expect(document.querySelector('.menu:popover-open')?.textContent).toContain('Settings');
  await page.viewport(1280, 800);
  await on.saveNavPlacement('left');
  expect(document.querySelector('[data-nav-more]')).toBeNull();
});

test('where a large font size leaves little room, the menus beside the page are icons, as in a narrow window', async () => {
  const { style } = document.documentElement;
  const isIcons = (): boolean | undefined => document.getElementById('leftNav')?.classList.contains('icons');
  expect(isIcons()).toBe(false);
  style.setProperty('--app-font-scale', '1.5');
  await expect.poll(isIcons).toBe(true);
  style.removeProperty('--app-font-scale');
  await expect.poll(isIcons).toBe(false);
});

test('a page whose name is cleared goes by its own', () => {
  const item = on._navItems.find(({ id }) => id === 'calendar')!;
  const shown = ['Diary', ''].map((name) => {
    item.label = name;
    on.applyNav();
    return labels('topIcons');
  });
  expect(shown).toEqual([['Diary'], ['Calendar']]);
});

test('a shortcut that can not be opened says why', async () => {
  on._navShortcutAdd({ kind: 'app', label: 'Ledger' }, 'left', 'activities');
  expect([toast(), labels('leftNav')]).toEqual(['Added Ledger', expect.arrayContaining(['Ledger'])]);
  document.querySelector<HTMLElement>('#leftNav [data-nav-id^=zvapp]')?.click();
  await vi.waitFor(() => expect(toast()).toBe('Could not open Ledger'));
  on._navShortcutRemove(on._navItems.find(({ kind }) => kind === 'app')?.id ?? '');
  expect(labels('leftNav')).not.toContain('Ledger');
});

test('a web site on a bar has an address, and goes by it as it was typed', async () => {
  document.querySelector('[data-nav-id=activities]')?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
  await userEvent.keyboard('add a w{Enter}');
  const question = (): Element | null => document.querySelector('dialog:modal');
  await vi.waitFor(() => expect(question()).not.toBeNull());
  await userEvent.keyboard('our intranet{Enter}');
  await vi.waitFor(() => expect(question()?.textContent).toContain('This is no web address.'));
  await userEvent.fill(question()!.querySelector('input')!, 'www.müller-kälte.example/angebote');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(labels('leftNav')).toContain('müller-kälte.example'));
  on._navShortcutRemove(on._navItems.find(({ kind }) => kind === 'link')?.id ?? '');
});

test('a place of the user’s own life stays out of the recent visits of work', () => {
  const visit = (id: string): void => on.trackRecentView({ type: 'company', id, label: id });
  const shown = (): string[] => on._rvShown().flatMap(({ type, id }) => (type === 'company' ? id : []));
  visit('Marsvik');
  on._zvModeSet('life');
  visit('Dentist');
  expect(shown()).toEqual(['Dentist']);
  on._zvModeSet('work');
  expect(shown()).toEqual(['Marsvik']);
  visit('Dentist');
  expect(shown()).toEqual(['Dentist', 'Marsvik']);
});

test('partners, products and zones, which only work has pages for, stay out of the recent visits of life', () => {
  for (const type of ['partner', 'product', 'work_zone', 'book']) on.trackRecentView({ type, id: type, label: type });
  const shown = (): string[] => on._rvOfMode().flatMap(({ type, id }) => (type === id ? id : []));
  expect(shown()).toEqual(['book', 'work_zone', 'product', 'partner']);
  on._zvModeSet('life');
  expect(shown()).toEqual(['book']);
  on._zvModeSet('work');
});

test('the menu manager begins with the mode that is on, and offers only the pages that its mode has', async () => {
  const { openBoard } = await import('./board/index.ts');
  const place = document.body.appendChild(document.createElement('div'));
  const offered = (): string[] => ['Companies', 'Bills'].filter((name) => place.innerHTML.includes(name));
  openBoard(place);
  expect(offered()).toEqual(['Companies']);
  on._nmSetMode('life');
  expect(offered()).toEqual(['Bills']);
  on._nmSetMode('work');
  on._zvModeSet('life');
  openBoard(place);
  expect(offered()).toEqual(['Bills']);
  on._zvModeSet('work');
  place.remove();
});

test('a page that the menus of a mode leave out goes when that mode comes', async () => {
  const item = on._navItems.find(({ id }) => id === 'activities')!;
  await on.goPanel('activities');
  on._zvModeToggle();
  expect(on._activePanel).toBe('activities');
  on._zvModeToggle();
  item.hiddenLife = true;
  on._zvModeToggle();
  expect(on._activePanel).toBe('home');
  on._zvModeToggle();
  delete item.hiddenLife;
});

test('a mode keeps to its own pages, but a record page may be put into any', async () => {
  await on.goPanel('companies');
  on._zvModeToggle();
  expect([on._activePanel, on._zvModeQ(true)]).toEqual(['home', '?mode=life']);
  // No button leads to a page that the mode doesn't have, whatever the item's own flags say.
  delete on._navItems.find(({ id }) => id === 'companies')?.hiddenLife;
  on.applyNav();
  expect(document.querySelector('.nav-item[data-panel=companies]')).toBeNull();
  on._zvPanelHostSwitch = 1;
  expect(on._zvModeGatePanel('companies')).toBe('companies');
  on._zvPanelHostSwitch = 0;
  await on.goPanel('bills');
  expect(on._activePanel).toBe('bills');
  on._zvModeToggle();
  expect(on._activePanel).toBe('summary');
});
