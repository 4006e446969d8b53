import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

serve({});
openFrame();
await import('#features.page.ts');
await import('./second-half.ts');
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

test('a state that could not be read is not told as an empty queue, and can be read again', () => {
  const place = document.createElement('div');
  place.innerHTML = drawWizard({ ...freshWizard(), err: 'The database is locked.' }).text;
  expect(place.textContent).toMatch(/The database is locked\.\s*Try again$/);
});

test('a CRM that is out of reach is told of once on any page, until it is back', () => {
  const notice = (): string | undefined => document.querySelector('#crmReach-HubSpot:not(.out)')?.textContent.replace(/\s+/g, ' ').trim();
  const reach = (trouble: string): void => on.onEvent({ type: 'crm_reach', system: 'HubSpot', trouble });
  reach('HubSpot 401: The token has expired');
  expect(notice()).toContain('HubSpot is not kept in step HubSpot 401: The token has expired CRM settings');
  on.dismissToast('crmReach-HubSpot', 'user');
  reach('HubSpot 401: The token has expired');
  expect(notice()).toBeUndefined();
  reach('HubSpot can’t be reached.');
  expect(notice()).toContain('can’t be reached');
  reach('');
  expect(notice()).toBeUndefined();
});
