import { expect, onTestFinished, test, vi } from 'vitest';
import { html } from '#core/page/html.ts';
import { inBrowser, nothingDrawn, zone } from '../base/state.ts';
import { render } from '../layout.ts';
import { formPanelHtml, formSend } from './forms.ts';

test('a note may have lines, and its box is free for the next once it was sent; short answers stay to be looked at', async () => {
  const sent: { fields?: object }[] = [];
  vi.stubGlobal('FN_URL', '/api');
  vi.stubGlobal('fetch', async (_: string, { body }: { body: string }) => {
    sent.push(JSON.parse(body) as object);
    return Response.json({ ok: true });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  inBrowser.set('zv_room_name', 'Ruth');
  zone.PAYLOAD = {} as typeof zone.PAYLOAD;
  zone.drawn = nothingDrawn();
  const forms = [
    { id: 'n', kind: 'form', title: 'A note', fields: ['Your note'], prose: true },
    { id: 'f', kind: 'form', title: 'Seats', fields: ['How many?'] },
  ].map((block) => formPanelHtml(block));
  document.body.innerHTML = html`<div id="zone">${forms}</div>`.text;
  const [note, seats] = [...document.querySelectorAll('form')] as [HTMLFormElement, HTMLFormElement];
  const boxOf = (form: HTMLFormElement) => form.elements.namedItem('value') as HTMLInputElement;
  boxOf(note).value = 'We are away.\nUse the side door.';
  boxOf(seats).value = '5';
  await formSend(0, note);
  await formSend(1, seats);
  expect(sent).toMatchObject([{ fields: { 'Your note': 'We are away.\nUse the side door.' } }, { fields: { 'How many?': '5' } }]);
  expect([boxOf(note).value, boxOf(seats).value]).toEqual(['', '5']);
});

test('a page that is one form offers nothing that its owner would not see', () => {
  const form = { id: 'f', kind: 'form', title: 'About your home', fields: ['Which town?'], once: true };
  const offered = (blocks: object[]): string[] => {
    zone.PAYLOAD = { title: 'x', blocks } as typeof zone.PAYLOAD;
    document.body.innerHTML = html`<div id="zone">${render()}</div>`.text;
    return ['Ask a question', 'Make a request', 'Subscribe', 'Send my answers'].filter((words) =>
      [...document.querySelectorAll('button:not(dialog *)')].some(({ textContent }) => textContent.includes(words)),
    );
  };
  expect(offered([{ ...form, submitLabel: 'Send my answers' }])).toEqual(['Send my answers']);
  expect(offered([form, { id: 's', kind: 'section', title: 'News', body: 'x' }])).toEqual([
    'Ask a question',
    'Make a request',
    'Subscribe',
  ]);
});
