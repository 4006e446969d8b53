import { expect, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

const rules = { requireDiskEncryption: false, requireAppLock: false, strictDiskCheck: false };
const status = {
  ok: true,
  policy: { ...rules, source: 'none', org: { requireDiskEncryption: false, requireAppLock: false } },
  disk: { state: 'off', detail: 'FileVault is off' },
  appLock: { set: false, locked: false },
  blocked: false,
  reasons: [],
  managedPath: '',
};
const { asked } = serve({
  '/api/config': {},
  '/api/policy/status': status,
  '/api/managed/status': { ok: true },
  'POST /api/policy/set': status,
});
openFrame();
const { on } = await import('#core/page/handlers.ts');
const { openPolicy } = await import('./policy-card.ts');

test('a rule that would shut the app at once is set only after a yes', async () => {
  let says = false;
  const questions: unknown[] = [];
  Object.assign(on, { showConfirm: (...given: unknown[]) => (questions.push(given), Promise.resolve(says)) });
  const place = document.body.appendChild(document.createElement('div'));
  await openPolicy(place);
  const press = (rule: string): void => place.querySelector<HTMLElement>(`[data-rule=${rule}]`)?.click();
  const sent = (): unknown[] => asked.flatMap(({ path, body }) => (path === '/api/policy/set' ? [body] : []));
  press('requireDiskEncryption');
  await expect.poll(() => place.querySelector<HTMLInputElement>('[data-rule=requireDiskEncryption]')?.checked).toBe(false);
  expect([questions.length, sent()]).toEqual([1, []]);
  says = true;
  press('requireDiskEncryption');
  await expect.poll(sent).toEqual([{ requireDiskEncryption: true }]);
  press('strictDiskCheck');
  await expect.poll(() => sent().length).toBe(2);
  expect(questions).toHaveLength(2);
  says = false;
  press('requireAppLock');
  await expect
    .poll(() => [questions.length, place.querySelector<HTMLInputElement>('[data-rule=requireAppLock]')?.checked])
    .toEqual([3, false]);
  expect(sent()).toHaveLength(2);

  // A rule that can't be met by anything would keep the user out for good.
  Object.assign(status, { disk: { state: 'unknown', detail: 'not checked on linux' } });
  Object.assign(status.policy, { requireDiskEncryption: true });
  await openPolicy(place);
  press('strictDiskCheck');
  await expect.poll(() => document.getElementById('toasts')?.textContent).toContain('not checked on linux');
  expect([questions.length, sent().length]).toEqual([3, 2]);
});
