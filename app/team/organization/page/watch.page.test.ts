import { expect, test } from 'vitest';
import { html } from '#core/page/html.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const ann = { name: 'Ann', email: 'ann@quill.example', status: 'active', admin: true };
const org = { name: 'Quill', members: { inst_a: ann }, invites: {}, pending: {}, teams: {}, policy: {}, joinCode: '' };
const admin = { ok: true, orgId: 'org', selfInstallId: 'inst_a', isAdmin: true, paired: true, org };
const { answers } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/org': { ok: true, org: null },
  '/api/org/admin': admin,
  '/api/org/roster': { ok: true, orgId: 'org', people: [] },
});
openFrame();
const { expose, on } = await import('#core/page/handlers.ts');
const { showPanel } = await import('#core/page/panels.ts');
expose({ _ldRenderLost: async () => {}, _ldBtn: () => html`` });
await import('./index.ts');
await import('./second-half.ts');

test('whoever asks to join just after the page was opened shows there, too', async () => {
  await showPanel('organization');
  const request = { name: 'Eva Long', email: 'eva@quill.example', via: 'invite', invite: 'ZI-1', requestedAt: '2026-01-02T10:00:00Z' };
  answers['/api/org/admin'] = { ...admin, org: { ...org, pending: { inst_e: request } } };
  await on._orgWatchTick();
  expect(document.getElementById('orgAdminMount')?.textContent).toContain('Eva Long');
});
