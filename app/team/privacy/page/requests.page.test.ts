import { expect, test, vi } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';
import { outboundLog } from '#core/shared/outbound.ts';

const none = { delete: 0, blank: 0, scrub: 0, review: 0, rows: [] };
const status = {
  ok: true,
  retention: { months: 24, mode: 'review' },
  periods: [12, 24],
  graceDays: 30,
  due: 1,
  undated: 0,
  lastSweepAt: '',
  lastAuto: null,
  readded: [{ type: 'contact', id: 'c9', name: 'Back Again', email: 'b@x.com', erasedAt: '2026-01-02' }],
  left: [{ type: 'contact', id: 'c8', name: 'Gone Elsewhere', email: 'g@x.com', erasedAt: '2026-01-02' }],
  requests: [],
};
const served = serve({
  [outboundLog.path]: { ok: true, entries: [] },
  '/api/privacy/status': status,
  '/api/privacy/due': {
    ok: true,
    total: 1,
    undated: 0,
    list: [{ type: 'contact', id: 'c1', name: 'Old Friend', email: '', company: '', last: '2020-01-02' }],
  },
  '/api/privacy/find': {
    ok: true,
    more: 0,
    hits: [{ type: 'contact', id: 'c2', name: '<i>Ann</i>', email: 'ann@acme.com', company: 'Acme', title: '' }],
  },
  '/api/privacy/report': {
    ok: true,
    generatedAt: '2026-01-02T00:00:00Z',
    people: [
      { type: 'contact', id: 'c2', name: '<i>Ann</i>' },
      { type: 'lead', id: 'l2', name: 'Ann' },
    ],
    addresses: ['ann@acme.com'],
    areas: [{ ...none, label: 'Mail', blank: 2, scrub: 1, rows: [{ when: '2026-01-01', text: 'The roof' }] }],
    elsewhere: [],
    own: false,
    errors: 0,
  },
  '/api/privacy/erase': { ok: true, areas: [], elsewhere: [], receipt: { id: 'priv_1', deleted: 1, blanked: 2, scrubbed: 3, left: 4 } },
});
await import('#core/page/save-key.ts');
const { openOutbound } = await import('./outbound.ts');
const { on } = await import('#core/page/handlers.ts');

test('a request is answered from one card: found, reported, and erased only after the word', async () => {
  openFrame();
  const toasts: string[] = [];
  on.showToast = ((given: { title: string }) => toasts.push(given.title)) as unknown as typeof on.showToast;
  const forgotten: unknown[] = [];
  on._edtDef = () => undefined;
  on._pruneRecentlyViewed = (type, ids) => void forgotten.push([type, ids]);
  const place = document.body.appendChild(document.createElement('div'));
  await openOutbound(place);
  const shown = (id: string): string => document.getElementById(id)?.textContent?.replace(/\s+/g, ' ') ?? '';
  await vi.waitFor(() => expect(shown('zvPrivDue')).toContain('Old Friend'));
  expect(shown('zvPrivBack')).toContain('Back Again');
  expect(shown('zvPrivLeft')).toContain('Gone Elsewhere');

  (document.getElementById('zvPrivQ') as HTMLInputElement).value = 'ann';
  await on._zvPrivacyFind();
  expect(shown('zvPrivHits')).toContain('<i>Ann</i>');
  await on._zvPrivacyOpen('contact', 'c2', 'ann@acme.com');
  expect(shown('zvPrivRep')).toContain('filed 2 times, handled as one · 3 items held');
  expect(shown('zvPrivRep')).toContain('2 emptied, 1 edited');

  on._zvPrivacyAsk();
  const word = document.getElementById('zvPrivWord') as HTMLInputElement;
  word.value = 'erase';
  await on._zvPrivacyErase();
  expect(served.asked.some(({ path }) => path === '/api/privacy/erase')).toBe(false);
  word.value = 'ERASE';
  word.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await vi.waitFor(() => expect(toasts).toHaveLength(2));
  expect(shown('zvPrivRep')).toContain('1 deleted, 2 emptied, 3 edited, 4 left for you to decide. Receipt priv_1.');
  expect(forgotten).toEqual([
    ['contact', 'c2'],
    ['lead', 'l2'],
  ]);
  expect(toasts).toEqual(['Type ERASE to confirm', 'Erased']);

  // An erase that fails once somebody else is on screen says nothing below them.
  const refused = Promise.withResolvers<object>();
  served.answers['/api/privacy/erase'] = () => refused.promise;
  await on._zvPrivacyOpen('contact', 'c2', 'ann@acme.com');
  on._zvPrivacyAsk();
  (document.getElementById('zvPrivWord') as HTMLInputElement).value = 'ERASE';
  const erasing = on._zvPrivacyErase();
  await on._zvPrivacyOpen('contact', 'c3', '');
  on._zvPrivacyAsk();
  refused.resolve({ ok: false, error: 'The disk is full.' });
  await erasing;
  expect([toasts.at(-1), document.getElementById('zvPrivWord') !== null]).toEqual(['The erase failed', true]);
});
