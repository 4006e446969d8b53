import { beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { lastToast, posted, startPage, texts } from '../reader/testing.ts';

const served = await startPage();
const { answers, asked } = served;
const box = (): HTMLTextAreaElement => document.querySelector('#zvRLText')!;
const reply = (id: string): object => ({
  id,
  from: `${id}@marsvik.example`,
  name: id,
  subject: `About ${id}`,
  snippet: `Words of ${id}`,
  date: '2026-03-01T10:00:00Z',
  draftId: '',
});
const status = (): string | undefined => texts('#zvRLStatus')[0];

function type(text: string): void {
  box().value = text;
  box().dispatchEvent(new Event('input', { bubbles: true }));
}
const press = (key: string, on: Element = document.body, more: KeyboardEventInit = {}): boolean =>
  on.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ...more }));

beforeEach(async () => {
  Object.assign(on._zvRL.state, { items: [], idx: 0, text: {}, note: {}, loadedAt: 0, busy: false });
  Object.assign(answers, {
    '/api/reply-triage': { ok: true, total: 3, items: ['ann', 'bo', 'cy'].map(reply) },
    '/api/inbox/message': () => {
      const id = asked.at(-1)!.query.get('id');
      return {
        ok: true,
        message: {
          id,
          from: `${id}@marsvik.example`,
          subject: `AW: About ${id}`,
          at: '2026-03-01T10:00:00Z',
          bodyText: 'When?\nWhere?',
          messageId: `<${id}@m>`,
          references: '<r@m>',
        },
      };
    },
    '/api/reply-triage/action': { ok: true },
    '/api/email/send': { ok: true },
    '/api/inbox/mark': { ok: true },
    '/api/inbox': {
      ok: true,
      buckets: [],
      folderBuckets: [],
      folders: [],
      groups: [],
      meEmails: [],
      meDomains: [],
      domainCompany: {},
      domainCompanyId: {},
    },
    '/api/auto-drafts': { drafts: [] },
  });
  await on._zvRepliesOpen();
  await expect.poll(() => texts('.rl-body')[0]).toContain('When?');
  asked.length = 0;
});

test('text typed for one reply survives moving to another and back; Ctrl with Enter sends it quoted, and opens the next', async () => {
  type('On Monday.');
  press('j', box());
  expect(box().dataset['for']).toBe('ann');
  press('Escape', box());
  press('j');
  await expect.poll(() => box().dataset['for']).toBe('bo');
  expect(box().value).toBe('');
  press('k');
  await expect.poll(() => [box().dataset['for'], box().value, texts('.rl-body')[0]]).toEqual(['ann', 'On Monday.', 'When?\nWhere?']);
  press('Enter', box(), { ctrlKey: true });
  press('Enter', box(), { ctrlKey: true });
  await expect.poll(() => box().dataset['for']).toBe('bo');
  const [mail, ...more] = posted(served, '/api/email/send') as { html: string; text: string }[];
  expect([more.length, texts('#zvRLList .bk').length, lastToast()]).toEqual([0, 2, 'Reply sent — To ann@marsvik.example']);
  expect(mail).toMatchObject({ to: 'ann@marsvik.example', subject: 'Re: About ann', inReplyTo: '<ann@m>', references: '<r@m>' });
  expect([mail!.text.startsWith('On Monday.'), mail!.text.endsWith('> When?\n> Where?'), mail!.html.includes('data-zv-sig')]).toEqual([
    true,
    true,
    true,
  ]);
});

test('what is typed while the message comes goes on where it was', async () => {
  const coming = Promise.withResolvers();
  answers['/api/inbox/message'] = () => coming.promise;
  const opened = on._zvRLGo(1);
  box().focus();
  type('On Mon');
  const held = box();
  coming.resolve({ ok: true, message: { id: 'bo', from: 'bo@marsvik.example', subject: 'Gates', bodyText: 'Which one?' } });
  await opened;
  expect([box() === held, document.activeElement === held, held.value, texts('.rl-body')[0]]).toEqual([true, true, 'On Mon', 'Which one?']);
});

test('the files of a reply stand under its words', async () => {
  const message = answers['/api/inbox/message'] as () => { message: object };
  answers['/api/inbox/message'] = () => {
    const answer = message();
    return { ...answer, message: { ...answer.message, attachments: [{ idx: 0, name: 'Offer.pdf', mime: 'application/pdf', size: 9000 }] } };
  };
  await on._zvRL.refresh();
  await on._zvRL.go(0);
  expect(texts('#zvRLBody button')).toEqual(['Offer.pdf']);
});

test('a draft that leaves something open waits for a yes', async () => {
  type('It costs [confirm: the price].');
  const sending = on._zvRLSend();
  const question = (): HTMLDialogElement | null => document.querySelector('dialog:modal');
  await expect.poll(() => question()?.textContent).toContain('Not filled in: [confirm: the price]');
  question()!.close();
  await sending;
  expect([posted(served, '/api/email/send'), box().value, on._zvRL.state.busy]).toEqual([[], 'It costs [confirm: the price].', false]);
});

test('nothing leaves without words, nor when nobody can say whether the person may be mailed', async () => {
  await on._zvRLSend();
  expect(status()).toBe('Write a reply first, or press R for a draft.');
  type('Yes.');
  answers['/api/people/enrich'] = { ok: false, error: 'The disk is full.' };
  await on._zvRLSend();
  answers['/api/people/enrich'] = { ok: true, people: {} };
  expect([status(), box().value, posted(served, '/api/email/send')]).toEqual(['Not sent: The disk is full.', 'Yes.', []]);
  answers['/api/email/send'] = { ok: false, error: 'The server is away.' };
  await on._zvRLSend();
  expect([status(), box().value]).toEqual(['Not sent: The server is away.', 'Yes.']);
});

test('a draft stands in the box, and nothing says any more that it is being written', async () => {
  answers['/api/reply-triage/action'] = { ok: true, draftId: 'd1' };
  answers['/api/brief/draft'] = { ok: true, draft: { bodyText: 'Thursday.' } };
  await on._zvRLDraft();
  expect([box().value, status()]).toEqual(['Thursday.', '']);
});

test('a draft never takes the place of what was typed, and a failed action leaves the reply', async () => {
  type('Mine.');
  await on._zvRLDraft();
  expect(posted(served, '/api/reply-triage/action')).toEqual([]);
  answers['/api/reply-triage/action'] = { ok: false, error: 'The disk is full.' };
  await on._zvRLDone();
  expect([lastToast(), texts('#zvRLList .bk').length, box().value]).toEqual(['Not done — The disk is full.', 3, 'Mine.']);
});

test('a reply that was marked done by mistake is named, and waits again with what was written to it', async () => {
  const { id, name, subject } = on._zvRL.state.items[on._zvRL.state.idx]!;
  type('Mine.');
  answers['/api/reply-triage/action'] = answers['/api/inbox/mark'] = { ok: true };
  await on._zvRLDone();
  expect([on._zvRL.state.text[id], lastToast()]).toEqual([undefined, `Done — ${name} · ${subject}`]);
  document.querySelector<HTMLElement>('#reply-done .acts button')?.click();
  await expect.poll(() => on._zvRL.state.text[id]).toBe('Mine.');
  expect(posted(served, '/api/inbox/mark')).toEqual([{ id, flag: 'noreply_off' }]);
});

test('the queue, read again, leaves the user at the reply they went on to, and keeps the one being answered', async () => {
  const queue = Promise.withResolvers();
  answers['/api/reply-triage'] = () => queue.promise;
  const reading = on._zvRLRefresh();
  press('j');
  await expect.poll(() => texts('.rl-body')[0]).toContain('When?');
  type('For bo.');
  queue.resolve({ ok: true, total: 2, items: ['ann', 'cy'].map(reply) });
  await reading;
  type('For bo alone.');
  expect([texts('#zvRLList .on .cut')[0], box().dataset['for'], on._zvRL.state.text]).toEqual(['bo', 'bo', { bo: 'For bo alone.' }]);
});

test('an answer goes where its sender wants it, and one that failed tells so under another reply, too', async () => {
  const message = {
    id: 'ann',
    dir: 'in',
    from: 'ann@marsvik.example',
    replyTo: 'Office <office@marsvik.example>',
    subject: 'Gates',
    bodyText: 'When?',
  };
  answers['/api/inbox/message'] = { ok: true, message };
  const sending = Promise.withResolvers();
  answers['/api/email/send'] = () => sending.promise;
  await on._zvRLGo(0);
  type('Monday.');
  const sent = on._zvRLSend();
  await expect.poll(() => posted(served, '/api/email/send')).toMatchObject([{ to: 'office@marsvik.example' }]);
  press('j');
  sending.resolve({ ok: false, error: 'The server is away.' });
  await sent;
  expect([status(), lastToast()]).toEqual(['', 'Your reply to office@marsvik.example was not sent — The server is away.']);
});

test('the replies that wait at work are not counted in life, and are read again on the way back', () => {
  Object.assign(on._zvRL.state, { total: 3, loadedAt: Date.now() });
  on._zvModeApply('life');
  expect(on._zvRL.state).toMatchObject({ total: 0, loadedAt: 0 });
  on._zvModeApply('work');
});
