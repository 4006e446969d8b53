import { expect, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

serve({});
openFrame();
await import('#features.page.ts');
const { drawWizard } = await import('./steps.ts');
const { freshWizard } = await import('./state.ts');

test('a decided conflict reads in the words of the record page, and says whose value was kept', () => {
  const conflict = {
    id: 's1',
    at: '',
    ztype: 'opportunity',
    zid: 'o1',
    field: 'closeDate',
    ours: '2026-03-02',
    theirs: null,
    kept: 'local' as const,
  };
  const status = { known: [], systems: [], outbox: { pending: 0, failed: 0, sent: 0 }, conflicts: [conflict] };
  const place = document.createElement('div');
  place.innerHTML = drawWizard({ ...freshWizard(), status: status as never }).text;
  expect(place.querySelector('.sync-lines')?.textContent).toBe('Opportunity · Close date: yours “2026-03-02”, theirs “” — kept yours');
  const troubles = ['HubSpot 401: The token has expired'];
  place.innerHTML = drawWizard({ ...freshWizard(), status: { ...status, troubles } as never }).text;
  expect(place.querySelector('.late')?.textContent).toBe(troubles[0]);
});
