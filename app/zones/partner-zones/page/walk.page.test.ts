import { expect, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/partner-zone/status': {
    ok: true,
    partner: { id: 'Part-1', name: 'Coldline' },
    live: 0,
    people: [{ id: 'Con-1', name: 'Ann Lee', title: '', email: 'ann@coldline.example', ofPartner: false }],
    accounts: [{ cid: 'Comp-1', name: 'Harbor', deals: [], open: false }],
  },
});
openFrame();
await import('./second-half.ts');
const { on } = await import('#core/page/handlers.ts');

test('the walk lets Escape close it while nothing was chosen in it, and asks before it drops as much as a tick', async () => {
  /** Whether the browser would close the dialog by it. */
  const escapes = (): boolean =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true, bubbles: true }));
  await on._zvPartnerZone('Part-1');
  const ann = document.querySelector<HTMLInputElement>('#zvPzBody input[type=checkbox]')!;
  expect(escapes()).toBe(true);
  ann.click();
  expect(escapes()).toBe(false);
  await expect.poll(() => document.querySelector('#confirmTitle')?.textContent).toBe('Discard what you typed?');
  document.querySelector<HTMLElement>('#confirmModal .btn:not(.primary)')!.click();
  ann.click();
  expect(escapes()).toBe(true);
});
