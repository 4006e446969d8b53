import { expect, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import type { PolicyStatus } from '../shared/policy.ts';

const sso = { issuer: 'https://id.quill.example', clientId: 'mistyped', required: true, recheckDays: 7 };
const members = [{ current: false }];
const { asked } = serve({
  '/api/config': {},
  '/api/sso/policy': { ok: true, canEdit: true, sso: { ...sso, hasSecret: false } },
  '/api/sso/members': { ok: true, members, log: [] },
  '/api/policy/status': { ok: true, blocked: false, reasons: [], policy: {} },
});
openFrame();
const { on } = await import('#core/page/handlers.ts');
const { paintNotice } = await import('./notice.ts');
const { signedInKey } = await import('./met.ts');

test('an administrator can stop asking for a sign-in that lets nobody in, and no other', async () => {
  on._zvPolicyCheck = () => Promise.resolve(undefined);
  const blocked = (text: string): void =>
    paintNotice({ blocked: true, reasons: [{ code: 'sso', text, how: '' }], policy: { org: {} } } as unknown as PolicyStatus, false);
  const wayOut = (): HTMLElement | null => document.querySelector('[data-sso-off]');
  blocked('Sign in');
  await expect.poll(wayOut).not.toBeNull();
  wayOut()!.click();
  await expect
    .poll(() => asked.find(({ path, body }) => path === '/api/sso/policy' && body)?.body)
    .toEqual({ sso: { ...sso, required: false } });

  members[0]!.current = true;
  const before = asked.length;
  blocked('It has run out');
  await expect.poll(() => asked.slice(before).some(({ path }) => path === '/api/sso/members')).toBe(true);
  await new Promise((done) => setTimeout(done, 50));
  expect(wayOut()).toBeNull();
});

test('a check that changes nothing says so', async () => {
  on._zvPolicyCheck = () => Promise.resolve({} as PolicyStatus);
  document.querySelector<HTMLElement>('#zvPolicyGate [data-check]')!.click();
  await expect.poll(() => document.querySelector('#zvPolicyGate .says')?.textContent).toBe('Not met yet.');
});

test('what stands behind the notice goes on once its rule is met: a setup that raised it, and what is typed', () => {
  const told: unknown[] = [];
  on.showToast = (toast) => String(told.push(toast));
  document.body.insertAdjacentHTML('beforeend', '<dialog id="zvOrgSetup"><input value="ben@quill.example"></dialog>');
  paintNotice({ blocked: false, reasons: [] } as unknown as PolicyStatus, true);
  expect(document.querySelector('#zvPolicyGate')).toBeNull();
  expect(told).toMatchObject([{ title: 'Security policy met' }]);

  document.querySelector('#zvOrgSetup')?.remove();
  sessionStorage.setItem(signedInKey, 'As ann@quill.example.');
  const leaveUnasked = asksBeforeLeaving(() => true);
  paintNotice({ blocked: false, reasons: [] } as unknown as PolicyStatus, true);
  leaveUnasked();
  expect(told.slice(1)).toMatchObject([{ title: 'Signed in', msg: 'As ann@quill.example.' }, { title: 'Security policy met' }]);
});
