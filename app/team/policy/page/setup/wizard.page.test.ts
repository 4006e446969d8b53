import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { openFrame, serve } from '#core/page/testing.ts';

const security = { requireDiskEncryption: false, requireAppLock: false, blockExports: false, offboard: 'release' };
const policy = { ok: true, inOrg: true, canEdit: true, configured: false, sso: null, redirectUri: '', security };
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/sso/policy': policy,
  '/api/vault/status': { ok: true, configured: false },
  '/api/org/admin': { ok: true, org: { members: {}, invites: {} } },
});
openFrame();
const { on } = await import('#core/page/handlers.ts');
const { _zvOrgSetup } = await import('./wizard.ts');

test('who goes on while a step is saved stays there, with what they typed', async () => {
  const name = (): HTMLInputElement | null => document.querySelector('#zvOrgName');
  await _zvOrgSetup(2);
  answers['POST /api/sso/policy'] = { ...policy, security: { ...security, blockExports: true } };
  document.querySelector<HTMLButtonElement>('#zvOrgSetupBody .btn.primary')?.click();
  on._zvOrgSetupGo(3);
  name()!.value = 'Ann Lee';
  await expect.poll(() => document.body.textContent).toContain('Controls saved');
  expect(name()?.value).toBe('Ann Lee');
  // Neither Escape nor the cross throws it away unasked.
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true, bubbles: true }));
  await expect.poll(() => document.querySelector('#confirmTitle')?.textContent).toBe('Discard what you typed?');
  document.querySelector<HTMLDialogElement>('#confirmModal')?.close();
  expect(name()?.value).toBe('Ann Lee');
  on._zvOrgSetupGo(4);
  expect(document.querySelector('#zvOrgSetupBody h3')?.textContent).toBe('1 of 4 in place');
});

test('Enter makes the invite for an address as a mail program copies it, and shows whether the key was saved', async () => {
  answers['/api/teamsync/invite'] = { ok: true, invite: 'zvteam1:org' };
  on._zvOrgSetupGo(3);
  document.querySelector<HTMLInputElement>('#zvOrgEmail')!.value = 'Ann Lee <Ann@quill.example>';
  document.querySelector<HTMLElement>('#zvOrgName')!.focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => document.querySelector('.org-setup-invite')?.textContent).toBe('zvteam1:org');
  expect(asked.find(({ path }) => path === '/api/teamsync/invite')?.body).toMatchObject({ email: 'ann@quill.example' });

  answers['/api/vault/setup-begin'] = { ok: true, recoveryKey: 'ZVV1-ABCD', fingerprint: '1', must: 'Keep it.' };
  on._zvOrgSetupGo(1);
  document.querySelector<HTMLButtonElement>('#zvOrgSetupBody .btn.primary')?.click();
  await expect.poll(() => document.querySelector('#zvOrgTyped')).not.toBeNull();
  document.querySelector<HTMLElement>('#zvOrgTyped')!.focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => document.querySelector('#zvOrgSetupError')?.textContent).toBe('Tick the box once the key is saved.');
});
