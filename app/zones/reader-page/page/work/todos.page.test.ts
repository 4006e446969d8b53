import { expect, onTestFinished, test, vi } from 'vitest';
import { html } from '#core/page/html.ts';
import { zone } from '../base/state.ts';
import { todosCard, wzAccept, wzTodoAdd } from './todos.ts';
import { wzLog, wzLogHtml } from './tools.ts';

function refuseAll(): void {
  vi.stubGlobal('FN_URL', '/api');
  vi.stubGlobal('fetch', async () => Response.json({ ok: false }));
  onTestFinished(() => void vi.unstubAllGlobals());
}

test('a to-do that could not be sent comes back with its day', async () => {
  refuseAll();
  zone.PAYLOAD = { work: {} } as typeof zone.PAYLOAD;
  document.body.innerHTML = html`${todosCard()}`.text;
  const form = document.querySelector('form')!;
  const typed = { text: 'Call the plant', due: '2027-01-02' };
  const boxes = form.elements as unknown as Record<string, HTMLInputElement>;
  for (const [name, text] of Object.entries(typed)) boxes[name]!.value = text;
  await wzTodoAdd(form);
  expect(Object.fromEntries(new FormData(form))).toMatchObject(typed);
  expect(zone.PAYLOAD?.work?.todos).toEqual([]);
});

test('what the service did not take does not stand on the page as if it had', async () => {
  refuseAll();
  const offer = { id: 't1', text: 'Send the drawing', cid: 'c1', offer: true };
  const account = { cid: 'c1', name: 'Marsvik', logs: [], todos: [offer] };
  zone.PAYLOAD = { work: { accounts: [account] } } as typeof zone.PAYLOAD;
  document.body.innerHTML = html`<div data-id="t1"><button></button></div>${wzLogHtml(account)}`.text;
  const form = document.querySelector('form')!;
  form.querySelector('textarea')!.value = 'They ship in May.';
  await wzLog(form);
  for (const take of [true, false]) await wzAccept(document.querySelector('button')!, take);
  expect(account).toMatchObject({ logs: [], todos: [{ id: 't1', offer: true }] });
});
