import { expect, onTestFinished, test, vi } from 'vitest';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';

const served = serve({ 'GET /api/config': {} });
Object.assign(window, { _cfgShown: () => {}, _cfgStore: (_form: string, given: object) => ask(writeConfig, given) });
const { openHubspot } = await import('./hubspot.ts');
const { openPipelineCrm } = await import('./pipeline-crm.ts');

async function opened(open: (place: HTMLElement) => Promise<void>): Promise<{ says(): string | undefined; button: HTMLButtonElement }> {
  openFrame();
  const place = document.body.appendChild(document.createElement('div'));
  await open(place);
  return { says: () => place.querySelector('.says')?.textContent, button: place.querySelector('button')! };
}

test('a HubSpot import stops at a failed save, and says when it was cut', async () => {
  const { says, button } = await opened(openHubspot);
  const report = {
    companies: { created: 12, matched: 3 },
    contacts: { created: 3000, matched: 0, cut: true },
    deals: { created: 0, matched: 0 },
  };
  Object.assign(served.answers, {
    'POST /api/config': { ok: false, error: 'The disk is full.' },
    '/api/hubspot/import': { ok: true, report },
  });
  await on._hsImport(button);
  expect([says(), served.asked.at(-1)?.path]).toEqual(['Save failed: The disk is full.', '/api/config']);
  served.answers['POST /api/config'] = { ok: true };
  await on._hsImport(button);
  expect(says()).toMatch(/^✓ Companies: 12 new \(3 already here\) · Contacts: 3000 new · Deals: 0 new\. Only the first 3,000 contacts/);
});

test('a Pipeline CRM key that was saved is not sent again by the next press', async () => {
  served.answers['/api/pipeline-crm/save'] = { ok: true };
  await opened(openPipelineCrm);
  const key = document.querySelector<HTMLInputElement>('#cfgPipelineCrmKey')!;
  key.value = 'secret-key';
  const save = [...document.querySelectorAll('#cfgPipelineCrmCard button')].find(({ textContent }) => textContent === 'Save');
  (save as HTMLButtonElement).click();
  await vi.waitFor(() => expect(key.value).toBe(''));
  expect(served.asked.at(-1)?.body).toEqual({ token: '', appKey: 'secret-key' });
  document.querySelector('#cfgPipelineCrmCard')?.remove();
});

test('settings that are opened during a Pipeline CRM run follow it to its end', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  served.answers['/api/pipeline-crm/status'] = { ok: true, running: true, dryRun: true, step: 'people', line: '4 companies' };
  const { says, button } = await opened(openPipelineCrm);
  expect([says(), button.disabled]).toEqual(['Preview: people… 4 companies', true]);
  served.answers['/api/pipeline-crm/status'] = {
    ok: true,
    running: false,
    last: { ok: true, dryRun: true, line: '4 companies, 9 people' },
  };
  vi.advanceTimersByTime(1500);
  await vi.waitFor(() => expect([says(), button.disabled]).toEqual(['✓ Preview, nothing saved. 4 companies, 9 people', false]));
});
