import { expect, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

const customers = Array.from({ length: 30 }, (_, at) => ({
  id: `cust_${at}`,
  installId: `inst_${at}`,
  name: `Ann ${at}`,
  email: `${at}@a.example`,
  appVersion: at < 25 ? '0.2.0' : '0.1.9',
}));
const marketing = [{ label: 'News', subject: 'New', body: 'Hello' }];
const served = serve({
  '/api/owner/customers': { ok: true, customers, channel: { connected: true, address: 'hello@maker.example', fromName: 'zovira' } },
  '/api/message-templates': { ok: true, templates: { marketing } },
  'GET /api/owner/templates': { ok: true, defaults: {}, categories: ['marketing'], merged: { marketing } },
  'POST /api/owner/templates': { ok: true },
});
const { _custFind, _custTickAll, _renderCustomers } = await import('./console/customers.ts');
const { _renderTemplates, _tplSave } = await import('./console/templates.ts');

test('whoever was ticked for a mail stays so when the list is read again, and a template that was just saved is offered', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="ownerCustomersMount"></div><div id="ownerTemplatesMount"></div>');
  await _renderCustomers('');
  await _renderTemplates('');
  const boxes = (): HTMLInputElement[] => [...document.querySelectorAll<HTMLInputElement>('.custChk')];
  boxes()[3]!.checked = true;
  const moved = customers.map((one) => ({ ...one, lastActive: '2026-01-02' }));
  served.answers['/api/owner/customers'] = { ok: true, customers: moved.toReversed() };
  await _renderCustomers('');
  const ticked = boxes().filter(({ checked }) => checked);
  expect(ticked.map((box) => box.dataset['install'])).toEqual(['inst_3']);

  // All who run an old version are a search and a tick; who was ticked before stays.
  _custFind('0.1.9');
  _custTickAll(true);
  _custFind('');
  const old = customers.slice(25).map(({ installId }) => installId);
  expect(
    boxes()
      .flatMap((box) => (box.checked ? box.dataset['install'] : []))
      .toSorted(),
  ).toEqual([...old, 'inst_3'].toSorted());

  served.answers['/api/message-templates'] = { ok: true, templates: { marketing: [{ ...marketing[0], label: 'Spring news' }] } };
  await _tplSave();
  expect(document.getElementById('custTplPick')?.textContent).toContain('marketing: Spring news');
});
