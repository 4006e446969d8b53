import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { openMenus, serve } from '../testing.ts';

const navItems = [
  { id: 'companies', label: 'Companies', bar: 'left' },
  { id: 'activities', label: 'Activities', bar: 'left' },
  { id: 'matches', label: 'Matches', bar: 'top', topbar: true, hidden: true, packHidden: true },
  { id: 'config', label: 'Settings', bar: 'footer' },
];
const served = serve({ '/api/config': { navItems }, 'POST /api/config': { ok: true } });
vi.spyOn(console, 'debug').mockReturnValue();
await page.viewport(1280, 800);
await openMenus(['summary', 'companies', 'activities', 'matches', 'config']);
await vi.waitFor(() => expect(on._activePanel).toBe('summary'));
await on.goPanel('menus');

const names = (section: string): (string | undefined)[] =>
  [...document.querySelectorAll<HTMLInputElement>(`#navManager .nm-card[data-nm-sec="${section}"] input`)].map((input) => input.value);
const stored = (): { id: string }[] =>
  (served.asked.findLast(({ body }) => body)?.body as { navItems: { id: string }[] } | undefined)?.navItems ?? [];

test('a card is moved and hidden by keyboard, the settings page never', async () => {
  const grip = (name: string): void => document.querySelector<HTMLElement>(`#navManager [aria-label="Move ${name}"]`)?.focus();
  grip('Activities');
  await userEvent.keyboard('{Enter}{Enter}');
  expect(names('menu:left')).toEqual(['Activities', 'Companies']);
  expect(stored().map(({ id }) => id)).toEqual(['activities', 'companies', 'matches', 'config']);
  grip('Companies');
  await userEvent.keyboard('{Enter}{End}{Enter}');
  grip('Settings');
  await userEvent.keyboard('{Enter}{End}{Enter}');
  expect([names('menu:left'), names('menu:footer')]).toEqual([['Activities'], ['Settings']]);
});

test('what a pack put away says so, and comes back for good', () => {
  const chip = [...document.querySelectorAll<HTMLElement>('.nm-chip')].find((other) => other.textContent.startsWith('Matches'));
  expect([chip?.textContent, chip?.title]).toEqual([
    'Matches (icon) +',
    'Your setup put this away because the work you do does not use it. Click to bring it back for good.\n\nShow “Matches” in Quorvel. (top-bar icon)',
  ]);
  chip?.click();
  expect(names('icons')).toEqual(['Matches']);
  expect(stored()).toContainEqual({
    id: 'matches',
    label: 'Matches',
    bar: 'top',
    topbar: true,
    hidden: true,
    hiddenWork: false,
    packShown: true,
  });
});

test('a new name shows on the bar and is kept', () => {
  const input = document.querySelector<HTMLInputElement>('#navManager [data-nm-sec="menu:left"] input');
  if (input) input.value = 'Diary';
  input?.dispatchEvent(new Event('input'));
  input?.dispatchEvent(new Event('change'));
  expect(document.querySelector('#leftNav .nav-label')?.textContent).toBe('Diary');
  expect(stored()[0]).toMatchObject({ id: 'activities', label: 'Diary' });
});
