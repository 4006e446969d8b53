import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { serve } from '#core/page/testing.ts';
import { openCard } from './card.ts';

const tokens = [{ id: 't1', expiresAt: '2026-01-30T00:00:00Z', expired: true }];
const { asked, answers } = serve({
  'GET /api/lan/state': { ok: true, enabled: false, tokens },
  'GET /api/device/status': { ok: true, devices: [{ id: 'd"1', label: 'Ann’s', platform: 'ios', active: true }], lastBundle: null },
  'POST /api/lan/revoke': { ok: true },
  'POST /api/device/revoke': { ok: true, unpublished: false },
});
const showToast = vi.fn();
Object.assign(window, { showToast });
await openCard(document.body.appendChild(document.createElement('div')));
const words = (id: string): string | undefined => document.getElementById(id)?.textContent;

test('the door opens only after a yes, and a code is drawn for the first address', async () => {
  expect(words('lanTokens')).toContain('Phone · expired · never used');
  const before = asked.length;
  const toggled = on._lanToggle();
  document.querySelector<HTMLDialogElement>('#confirmModal')?.close();
  await toggled;
  expect(asked).toHaveLength(before);

  const minted = { ok: true, id: 't2', token: 'x'.repeat(32), port: 3131, expiresAt: '2026-02-01T00:00:00Z' };
  answers['POST /api/lan/mint'] = { ...minted, addresses: [] };
  await on._lanMint();
  expect(words('lanQr')).toBe('No private network address — is this Mac on wifi?');
  expect(asked.at(-1)).toMatchObject({ path: '/api/lan/revoke', body: { id: 't2' } });
  answers['POST /api/lan/mint'] = { ...minted, addresses: [{ address: '192.168.1.4' }, { address: '10.0.0.2' }] };
  await on._lanMint();
  expect([document.querySelectorAll('#lanQr svg').length, words('lanQr')]).toEqual([
    1,
    expect.stringMatching(/Expires 2026-02-01[^]*more than one address/),
  ]);
});

test('a revoke that did not reach the cloud says so', async () => {
  const revoked = on._devRevoke('d"1');
  expect(words('confirmTitle')).toBe('Revoke Ann’s?');
  document.getElementById('confirmOkBtn')?.click();
  await revoked;
  expect(showToast).toHaveBeenCalledWith(expect.objectContaining({ title: 'Revoked here, not in the cloud' }));
});

test('a phone that has just scanned its code stands in the card by itself', async () => {
  const known = { id: 'd2', label: 'Ben’s', platform: 'android', active: true };
  answers['GET /api/device/status'] = { ok: true, devices: [known], lastBundle: null };
  answers['GET /api/lan/state'] = { ok: true, enabled: true, tokens: [{ ...tokens[0], lastSeenAt: '2026-01-02T09:00:00Z' }] };
  on.onEvent({ type: 'config_changed' });
  await vi.waitFor(() =>
    expect([words('devList'), words('lanTokens')]).toEqual([expect.stringContaining('Ben’s'), expect.stringContaining('used 2026-01-02')]),
  );
});
