import { expect, onTestFinished, test, vi } from 'vitest';
import { html } from '#core/page/html.ts';
import { zone } from '../base/state.ts';
import { todosCard, wzTodoAdd } from './todos.ts';

test('a to-do that could not be sent comes back with its day', async () => {
  vi.stubGlobal('FN_URL', '/api');
  vi.stubGlobal('fetch', async () => Response.json({ ok: false }));
  onTestFinished(() => void vi.unstubAllGlobals());
  zone.PAYLOAD = { work: {} } as typeof zone.PAYLOAD;
  document.body.innerHTML = html`${todosCard()}`.text;
  const form = document.querySelector('form')!;
  const typed = { text: 'Call the plant', due: '2027-01-02' };
  const boxes = form.elements as unknown as Record<string, HTMLInputElement>;
  for (const [name, text] of Object.entries(typed)) boxes[name]!.value = text;
  await wzTodoAdd(form);
  expect(Object.fromEntries(new FormData(form))).toMatchObject(typed);
});
