import { expect, test, vi } from 'vitest';
import { serve } from '#core/page/testing.ts';

const zone = { id: 'Room-1', title: 'The pilot', entityId: 'Comp-1', published: true };
const rooms = [zone, { ...zone, id: 'Room-2', published: false }, { ...zone, id: 'Room-3', entityId: 'Comp-2' }];
const served = serve({ '/api/room/list': { ok: true, rooms }, '/api/room/unpublish': { ok: true } });
const { offerToUnpublish } = await import('./list/actions.ts');

test('who deletes a company is asked about its live page, and about no other', async () => {
  await offerToUnpublish('contact', ['Comp-1']);
  const asked = offerToUnpublish('company', ['Comp-1']);
  const yes = await vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Take down and delete');
    return button ?? Promise.reject(new Error('not asked yet'));
  });
  yes.click();
  await asked;
  expect(served.asked.filter(({ path }) => path === '/api/room/unpublish').map(({ body }) => body)).toEqual([{ id: 'Room-1' }]);
});
