import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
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
const { _custFind, _custSend, _custTickAll, _renderCustomers } = await import('./console/customers.ts');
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

test('while a mail goes to many, the console tells how far it is, and then what became of it', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="ownerCustomersMount"></div>');
  await _renderCustomers('');
  for (const [id, words] of Object.entries({ custSubj: 'News', custBody: 'Hello', custAudience: 'all' }))
    (document.getElementById(id) as HTMLInputElement).value = words;
  const told = (): string | null => document.getElementById('custSendMsg')!.textContent;
  const answer = Promise.withResolvers<object>();
  served.answers['/api/owner/customer/email'] = () => answer.promise;
  vi.spyOn(on, 'showConfirm').mockResolvedValue(true);
  const sent = _custSend();
  await vi.waitFor(() => expect(told()).toBe('Sending…'));
  on.onEvent({ type: 'customers_mailed', done: 250, of: 1187 });
  expect(told()).toBe('Sending… 250 of 1,187 done');
  answer.resolve({ ok: true, sent: 1187, failed: [], skipped: [] });
  await sent;
  on.onEvent({ type: 'customers_mailed', done: 1186, of: 1187 });
  expect(told()).toBe('Sent 1187, failed 0, skipped 0.');
});
