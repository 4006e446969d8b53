import { expect, test } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { KINDS } from '../shared/kinds.ts';
import { defaultSettings } from '../shared/settings.ts';

const kind = 'qvl.reply_draft';
const proposal = (id: string) => ({ id, kind, title: `Reply to ${id}`, status: 'pending', at: '2027-01-05T09:00:00Z', why: [] });
const queue = { ok: true, pending: ['ann', 'bo', 'cy'].map(proposal), unsent: [], resolved: [] };
const settings = { ...defaultSettings, enabled: true };
const sending = Promise.withResolvers<object>();
serve({
  '/api/qvl/status': { ok: true, dry: false, running: false, pending: 3, last: null, settings, kinds: KINDS },
  '/api/qvl/queue': queue,
  '/api/qvl/act': () => sending.promise,
});
await import('./second-half.ts');
expose({ _zvNeedsRefresh: () => Promise.resolve() });

test('while many are approved, the list shrinks and their button can’t be pressed again; one declined meanwhile is no failure', async () => {
  openFrame();
  const place = document.body.appendChild(document.createElement('div'));
  await on._qvlOpen(place);
  const all = (): HTMLButtonElement => place.querySelector<HTMLButtonElement>('button[onclick*="_qvlBulk"]')!;
  const bulk = on._qvlBulk(kind, all());
  await expect.poll(() => document.querySelector('dialog[open]')).toBeTruthy();
  [...document.querySelectorAll<HTMLButtonElement>('dialog[open] button')]
    .find(({ textContent }) => textContent.trim() === 'Send')
    ?.click();
  await expect.poll(() => all().disabled).toBe(true);

  queue.pending.shift();
  await on._qvlOpen(place);
  expect([place.querySelectorAll('.qvl-item').length, all().textContent.trim(), all().disabled]).toEqual([2, 'Working…', true]);

  queue.pending.length = 0;
  const gone = { id: 'bo', ok: false, handoff: false, isSettled: true, error: 'That proposal is not waiting any more.' };
  sending.resolve({ ok: true, results: [{ id: 'ann', ok: true, handoff: false }, gone, { id: 'cy', ok: true, handoff: false }] });
  await bulk;
  expect([...document.querySelectorAll('.toast')].at(-1)?.textContent).toMatch(/2 of 2(?!.*failed)/);
});
