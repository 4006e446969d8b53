import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const nothing = { ok: true, count: 0, minutes: 0, hours: 0, byKind: {}, recent: [] };
const answers = { '/api/qvl/worth': nothing as object, '/api/qvl/status': { ok: false } };
serve(answers);
await import('./second-half.ts');

test('the home page’s card of work done follows the agents while it stands open', async () => {
  openFrame();
  const slot = document.body.appendChild(document.createElement('div'));
  const { _dashSlotTypes } = window as unknown as { _dashSlotTypes: { qvl_worth(...given: unknown[]): Promise<void> } };
  await _dashSlotTypes.qvl_worth(0, {}, slot, '', '');
  expect(slot.textContent).toContain('Nothing done yet this week');

  const byKind = { 'qvl.field_update': { label: 'Facts from mail', count: 2, minutes: 2 } };
  answers['/api/qvl/worth'] = { ...nothing, count: 2, minutes: 2, byKind };
  on._zvDataApply(new Set(['work_done']));
  await expect.poll(() => slot.textContent).toContain('This week: Facts from mail 2.');
});
