import { expect, test, vi } from 'vitest';
import { serve } from '#core/page/testing.ts';

const zone = { id: 'Room-1', title: 'The pilot', entityId: 'Comp-1', published: true };
const ofPartner = {
  ...zone,
  id: 'Room-4',
  entityType: 'work_zone',
  entityId: 'Work-1',
  entityName: 'Corvane · Pia Lund',
  partnerId: 'Part-1',
};
const rooms = [zone, ofPartner, { ...zone, id: 'Room-2', published: false }, { ...zone, id: 'Room-3', entityId: 'Comp-2' }];
const served = serve({ '/api/room/list': { ok: true, rooms }, '/api/room/unpublish': { ok: true } });
const { offerToUnpublish } = await import('./list/actions.ts');

test.each([
  ['company', 'Comp-1', 'The pilot', 'Room-1'],
  ['partner', 'Part-1', 'Corvane · Pia Lund', 'Room-4'],
])('who deletes a %s is asked about its live page, and about no other', async (type, recordId, name, id) => {
  served.asked.length = 0;
  await offerToUnpublish('contact', [recordId]);
  const asked = offerToUnpublish(type, [recordId]);
  const yes = await vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Take down and delete');
    return button ?? Promise.reject(new Error('not asked yet'));
  });
  expect(yes.closest('dialog')?.textContent).toContain(`“${name}” stays up`);
  yes.click();
  await asked;
  expect(served.asked.filter(({ path }) => path === '/api/room/unpublish').map(({ body }) => body)).toEqual([{ id }]);
});

test('of many pages with one title, the question names the accounts', async () => {
  const named = (id: string, entityName: string): object => ({ ...zone, id: `Room-${id}`, entityId: id, entityName, title: 'Monitoring' });
  served.answers['/api/room/list'] = { ok: true, rooms: [named('Comp-8', 'Harlow Foods'), named('Comp-9', 'Corvane')] };
  const asked = offerToUnpublish('company', ['Comp-8', 'Comp-9']);
  const dialog = await vi.waitFor(() => document.querySelector('dialog[open]') ?? Promise.reject(new Error('not asked yet')));
  expect(dialog.textContent).toContain('“Harlow Foods”, “Corvane” stay up');
  [...dialog.querySelectorAll('button')].find(({ textContent }) => textContent === 'Only delete')?.click();
  await asked;
});
