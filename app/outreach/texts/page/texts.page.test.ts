import { beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { CardContext } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { _phoneNormalize } from '../shared/phone.ts';
import { cardBody } from './thread.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const phone = _phoneNormalize('5035550148');
const now = new Date().toISOString();
const rows = [
  { id: '1', at: '2020-03-02T12:00:00Z', text: '<b>Hello</b>' },
  { id: '2', at: now, attachment: true, files: [{ id: '7', name: 'plan.pdf', mime: 'application/pdf', bytes: 2048 }] },
];
const thread = { ok: true, platform: 'darwin', canRead: true, name: 'Dana Castell', phones: [phone], phone, rows, reason: '' };
const texts = (selector: string): string[] => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent?.trim() ?? '');
const box = (id: string): HTMLTextAreaElement => document.getElementById(id) as HTMLTextAreaElement;
const sent = (): unknown[] => asked.filter(({ path }) => path === '/api/sms/send').map(({ body }) => body);

beforeEach(() => {
  asked.length = 0;
  Object.assign(answers, { '/api/sms/thread': thread, '/api/sms/send': { ok: true, at: now } });
});

test('a sent text shows at once and becomes one line of Messages; a refused one goes back into the box', async () => {
  document.body.insertAdjacentHTML('beforeend', cardBody('dana').text);
  await on._smsLoad('dana');
  expect([texts('.sms-day'), texts('.sms-bubble')[0], texts('.sms-keep')]).toEqual([['Mar 2, 2020', 'Today'], '<b>Hello</b>', ['keep']]);
  box('smsBox_dana').focus();
  box('smsBox_dana').value = ' On my way ';
  const sending = on._smsSend('dana');
  expect([texts('.sms-row.pending .sms-bubble'), texts('.pending .sms-log'), box('smsBox_dana').value]).toEqual([['On my way'], [], '']);
  await sending;
  answers['/api/sms/thread'] = { ...thread, rows: [...rows, { id: '3', at: now, fromMe: true, text: 'On my way' }] };
  await on._smsLoad('dana');
  expect([texts('.mine .sms-bubble'), document.activeElement?.id]).toEqual([['On my way'], 'smsBox_dana']);

  answers['/api/sms/send'] = { ok: false, error: 'No.' };
  box('smsBox_dana').value = 'Again';
  await on._smsSend('dana');
  expect([texts('.mine .sms-bubble'), box('smsBox_dana').value]).toEqual([['On my way'], 'Again']);

  const first = box('smsBox_dana');
  document.body.insertAdjacentHTML('beforeend', cardBody('dana').text);
  box('smsBox_dana').focus();
  first.focus();
  expect(box('smsBox_dana')).toBe(first);
  for (const card of document.querySelectorAll('.sms-wrap')) card.remove();
});

test('who sent STOP is known as such where the user writes to them', async () => {
  answers['/api/sms/thread'] = { ...thread, stopped: '2020-03-02T12:00:00Z' };
  document.body.insertAdjacentHTML('beforeend', cardBody('dana').text);
  await on._smsLoad('dana');
  expect(texts('.sms-wrap [role=note]')).toEqual(['Dana Castell asked for no more texts (Mar 2, 2020).']);
  for (const card of document.querySelectorAll('.sms-wrap')) card.remove();
});

test('a record’s page that is opened again shows what was texted meanwhile, also where its card stays as it was drawn', async () => {
  const { loadEntity, renderEntity, afterRender } = on.SECTION_REGISTRY['texts']!;
  const context = { type: 'contact', id: 'dana' } as CardContext;
  await loadEntity!(context);
  document.body.insertAdjacentHTML('beforeend', String(renderEntity!(context)));
  afterRender!(context, document);
  renderEntity!(context);
  answers['/api/sms/thread'] = { ...thread, rows: [...rows, { id: '3', at: now, text: 'Are you there?' }] };
  await loadEntity!(context);
  expect(texts('.sms-bubble').at(-1)).toBe('Are you there?');
  for (const card of document.querySelectorAll('.sms-wrap')) card.remove();
});

test('an answer shows by itself, and leaves alone who reads further up or writes', async () => {
  const long = Array.from({ length: 60 }, (_, at) => ({ id: `l${at}`, at: now, text: `Line ${at}` }));
  answers['/api/sms/thread'] = { ...thread, rows: long };
  document.body.insertAdjacentHTML('beforeend', cardBody('dana').text);
  await on._smsLoad('dana');
  box('smsBox_dana').value = 'I am';
  document.querySelector('.sms-thread')!.scrollTo(0, -200);
  answers['/api/sms/thread'] = { ...thread, rows: [...long, { id: '3', at: now, text: 'Are you there?' }] };
  on.onEvent({ type: 'new_texts' });
  await expect.poll(() => texts('.sms-bubble').at(-1)).toBe('Are you there?');
  expect([box('smsBox_dana').value, document.querySelector('.sms-thread')!.scrollTop]).toEqual(['I am', -200]);
  box('smsBox_dana').value = '';
  for (const card of document.querySelectorAll('.sms-wrap')) card.remove();
});

test('the dock and the page behind it show the same, and the page goes on when the dock has closed', async () => {
  const said = (text: string): object => ({ ...thread, rows: [{ id: '1', at: now, text }] });
  for (const _ of ['page', 'dock']) document.body.insertAdjacentHTML('beforeend', cardBody('dana').text);
  answers['/api/sms/thread'] = said('In the dock');
  await on._smsLoad('dana');
  expect(texts('.sms-bubble')).toEqual(['In the dock', 'In the dock']);
  document.querySelector('#smsWrap_dana')!.remove();
  answers['/api/sms/thread'] = said('On the page');
  on.onEvent({ type: 'new_texts' });
  await expect.poll(() => texts('.sms-bubble')).toEqual(['On the page']);
  for (const card of document.querySelectorAll('.sms-wrap')) card.remove();
});

test('a text goes to the number that was chosen last, also while its conversation is read', async () => {
  const other = _phoneNormalize('9715550133');
  answers['/api/sms/thread'] = { ...thread, phones: [phone, other] };
  document.body.insertAdjacentHTML('beforeend', cardBody('dana').text);
  await on._smsLoad('dana');
  answers['/api/sms/thread'] = new Promise(() => {});
  void on._smsLoad('dana', other!.key);
  box('smsBox_dana').value = 'At work?';
  await on._smsSend('dana');
  expect(sent()).toEqual([{ contactId: 'dana', phone: '9715550133', text: 'At work?' }]);
  for (const card of document.querySelectorAll('.sms-wrap')) card.remove();
});

test('in the dock the chat box texts the open conversation, which outlasts a redraw and ends with the view', async () => {
  answers['/api/sms/recent'] = { ok: true, texts: [{ contactId: 'tomas', name: 'Dr. Tomas Whitlock', at: now, text: 'Hi' }] };
  await on.goPanel('summary');
  on._zvDockShow('messages');
  await expect.poll(() => texts('#zvRecentTexts .li')).toHaveLength(1);
  document.querySelector<HTMLElement>('#zvRecentTexts .two')?.click();
  await expect.poll(() => texts('#zvTextThread .sms-bubble')).toHaveLength(2);
  on._zvDockShow('messages');
  await expect.poll(() => box('dashInput').placeholder).toBe('Text Tomas... Enter sends it as a text');
  box('smsBox_tomas').value = 'Begun on his page';
  box('dashInput').value = 'See you';
  await on._dashSend();
  expect(box('smsBox_tomas').value).toBe('Begun on his page');
  expect(sent()).toEqual([{ contactId: 'tomas', phone: '5035550148', text: 'See you' }]);

  answers['/api/sms/send'] = { ok: false, error: 'No.' };
  box('dashInput').value = 'Not this';
  await on._dashSend();
  expect(box('dashInput').value).toBe('Not this');

  // Their texts are still being read when Enter is pressed.
  answers['/api/sms/send'] = { ok: true, at: now };
  const read = Promise.withResolvers<object>();
  answers['/api/sms/thread'] = read.promise;
  on._zvTextBack();
  void on._zvTextPop('ruth', 'Ruth');
  box('dashInput').value = 'Coming';
  const sending = on._dashSend();
  read.resolve(thread);
  await sending;
  expect(sent().at(-1)).toEqual({ contactId: 'ruth', phone: '5035550148', text: 'Coming' });

  // They can't be read, and the user has typed on meanwhile.
  const unread = Promise.withResolvers<object>();
  answers['/api/sms/thread'] = unread.promise;
  void on._zvTextPop('ben', 'Ben');
  box('dashInput').value = 'Are you there?';
  const failing = on._dashSend();
  box('dashInput').value = 'Call me';
  unread.resolve({ ok: false, error: 'No.' });
  await failing;
  expect(box('dashInput').value).toBe('Are you there?\nCall me');
  on._zvDockShow('support');
  await expect.poll(() => box('dashInput').placeholder).not.toContain('Text');
});

test('a home that was listed since is offered the next time', async () => {
  const attach = document.body.appendChild(document.createElement('button'));
  for (const label of ['12 Pier St', '7 Mill Court']) {
    answers['/api/sms/homes'] = { ok: true, homes: [{ id: label, type: 'property', label }] };
    await on._smsAttachOpen('dana', attach);
    expect(texts('.sms-attach-list .li')).toEqual([label]);
    on._smsClosePops('dana');
  }
  attach.remove();
});

test('cells that are copied from a sheet are pasted as words, and a picture alone is sent', async () => {
  answers['/api/documents/stream'] = { ok: false, error: 'No.' };
  document.body.insertAdjacentHTML('beforeend', cardBody('dana').text);
  await on._smsLoad('dana');
  const takes = (html: string): boolean => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['x'], 'image.gif', { type: 'image/gif' }));
    clipboardData.setData('text/html', html);
    return !box('smsBox_dana').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  };
  expect(['<table><tr><td>12 Pier St</td></tr></table>', '<img src="x.gif">'].map(takes)).toEqual([false, true]);
  for (const card of document.querySelectorAll('.sms-wrap')) card.remove();
});

test('a photo as iPhones take them goes whole, for no window can draw it', async () => {
  answers['/api/documents/stream'] = { ok: true, document: { id: 'photo', filename: 'IMG_1.heic' } };
  answers['/api/sms/send-file'] = { ok: true, at: now };
  await on._smsMacPick('dana', [new File(['x'], 'IMG_1.heic', { type: 'image/heic' })]);
  expect(asked.find(({ path }) => path === '/api/sms/send-file')?.body).toMatchObject({ docId: 'photo' });
});

test('a file that would not go is filed once, however often it is picked', async () => {
  answers['/api/documents/stream'] = { ok: true, document: { id: 'offer', filename: 'Offer.pdf' } };
  const picked = [new File(['x'], 'Offer.pdf', { type: 'application/pdf' })];
  for (const answer of [
    { ok: false, error: 'No.' },
    { ok: true, at: now },
  ]) {
    answers['/api/sms/send-file'] = answer;
    await on._smsMacPick('dana', picked);
  }
  const paths = asked.map(({ path }) => path).filter((path) => /stream|send-file/.test(path));
  expect(paths.map((path) => path.split('?')[0])).toEqual(['/api/documents/stream', '/api/sms/send-file', '/api/sms/send-file']);
});
