import { expect, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

const status = {
  ok: true,
  inOrg: true,
  canEdit: true,
  running: false,
  pendingSetup: false,
  configured: true,
  required: true,
  everyHours: 6,
  localBlocked: true,
  fingerprint: 'AB12',
  lastAt: '',
  lastBytes: 0,
  lastError: '',
  due: true,
  hasKey: true,
};
const { answers, asked } = serve({
  '/api/config': {},
  '/api/vault/status': status,
  '/api/vault/members': { ok: true, members: [] },
  'POST /api/vault/settings': { ...status, everyHours: 12 },
  'POST /api/vault/run': { ok: true, at: '2026-01-02T10:00:00.000Z', bytes: 2048, key: 'k' },
  'POST /api/vault/setup-begin': { ok: true, recoveryKey: 'ZVV1-AAAA-BBBB', fingerprint: 'CD34', must: 'Save it.' },
});
openFrame();
const { on } = await import('#core/page/handlers.ts');
const { openVault } = await import('./card.ts');
const input = (id: string): HTMLInputElement => document.getElementById(id) as HTMLInputElement;

test('the rules are saved as far as they were changed, outlive a backup while they are typed, and stay with a new key', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  await openVault(place);
  const press = (label: string): void =>
    [...place.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === label)!.click();

  input('zvVHours').value = '12';
  answers['/api/vault/status'] = { ...status, lastAt: '2026-01-02T10:00:00.000Z', lastBytes: 2048 };
  press('Back up now');
  await expect.poll(() => place.textContent).toContain('2026');
  expect(input('zvVHours').value).toBe('12');
  press('Save the rules');
  await expect.poll(() => asked.find(({ path }) => path === '/api/vault/settings')?.body).toEqual({ everyHours: 12 });
  await expect.poll(() => document.getElementById('toasts')?.textContent).toContain('Backup rules saved');

  press('Make a new recovery key');
  await expect.poll(() => input('zvVTyped')).toBeTruthy();
  input('zvVTyped').value = 'bb bb';
  input('zvVUnderstood').checked = true;
  on._zvVaultStep2();
  expect([input('zvVHours').value, input('zvVBlock').checked]).toEqual(['12', true]);
});
