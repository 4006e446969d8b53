import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { showPanel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { asked, answers } = serve({ 'GET /api/config': { userName: 'Elin Hale', companyName: 'Quill' }, 'POST /api/config': { ok: true } });
await import('./index.ts');
Object.assign(window, { _navDrawMe: vi.fn() });
const email = vi.fn<(place: HTMLElement) => unknown>((place) => {
  place.innerHTML = '<input /><textarea aria-label="Footer"></textarea>';
  // As a card does that fills its lines once they stand.
  place.querySelector('textarea')!.value = 'Kind regards';
});
const crm = vi.fn<(place: HTMLElement) => unknown>(() => Promise.reject(new Error('offline')));
settingsCard({ tab: 'integrations', sub: 'crm', label: 'CRM', icon: 'link', open: crm });
settingsCard({ tab: 'integrations', sub: 'email', label: 'Mail', icon: 'mail', open: email });

const words = (of: string): (string | null)[] =>
  [...document.querySelectorAll<HTMLElement>(of)].filter((one) => one.checkVisibility()).map(({ textContent }) => textContent);

test('a tab that is asked for while Settings is still on its way opens at the wanted page; what was typed there stays', async () => {
  void showPanel('config');
  void on._cfgSub('integrations', 'email');
  await expect.poll(() => words('#cfgSubTabs [role=tab]')).toEqual(['Email', 'CRM', 'Advanced']);
  expect([words('[aria-selected=true]'), crm.mock.calls.length]).toEqual([['Integrations', 'Email'], 0]);
  const typed = document.querySelector('[data-cfg-sub=email] input') as HTMLInputElement;
  typed.value = 'me@quill.example';
  document.querySelector<HTMLTextAreaElement>('[data-cfg-sub=email] textarea')!.value = 'Kind regards, Elin';
  await on.switchConfigTab('me');
  await on.switchConfigTab('nowhere');
  expect([words('[aria-selected=true]'), words('#cfgSubTabs *')]).toEqual([['My Info'], []]);
  await on.switchConfigTab('integrations');
  expect([typed.isConnected, typed.checkVisibility(), email.mock.calls.length]).toEqual([true, true, 1]);
  await on.switchConfigTab('me');
  await showPanel('config');
  await on._cfgSub('integrations', 'email');
  expect([email.mock.calls.length, document.querySelector<HTMLInputElement>('[data-cfg-sub=email] input')?.value]).toEqual([
    2,
    'me@quill.example',
  ]);
  expect(document.querySelector<HTMLTextAreaElement>('[data-cfg-sub=email] textarea')?.value).toBe('Kind regards, Elin');
});

test('a card that can not be read says so and is asked for again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await on._cfgSub('integrations', 'crm');
  expect(words('[role=alert]')[0]).toContain('CRM could not be opened.');
  crm.mockImplementation((place) => (place.textContent = 'Connected'));
  document.querySelector<HTMLElement>('[role=alert] button')?.click();
  await expect.poll(() => words('[data-cfg-sub=crm]')).toEqual(['Connected']);
});

test('the user’s name and company reach every key under which they are known, and nothing else is written over', async () => {
  await on.switchConfigTab('me');
  (document.getElementById('cfgCallerName') as HTMLInputElement).value = 'Elin Moreau';
  await on.saveIdentityConfig();
  const saved = { callerName: 'Elin Moreau', userName: 'Elin Moreau', orgName: 'Quill' };
  expect(asked.findLast(({ body }) => body)?.body).toEqual(saved);
  expect(on._navDrawMe).toHaveBeenCalledOnce();
});

test('the whole database can be exported from here, and no icon is promised where the shell has none', async () => {
  const pick = vi.fn();
  Object.assign(window, { _exportAllPick: pick });
  await on.switchConfigTab('backup');
  document.querySelector<HTMLElement>('[onclick^=_exportAllPick]')?.click();
  expect(pick).toHaveBeenCalled();
  answers['/api/version'] = { version: '1', packaged: true, noTray: true };
  await on.switchConfigTab('system');
  expect(words('.hint')[0]).toContain('has no icon by the clock');
  expect([...document.querySelectorAll('[onchange^=_cfgKeepRunning]')].map((one) => one.matches(':disabled:not(:checked)'))).toEqual([
    true,
  ]);
});
