import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { HistoryMail } from '../../shared/record-mail.ts';

openFrame();
serve({
  '/api/config': { userName: 'Elin Hale', userEmail: 'elin@quorvel.example', extraInboxes: [{ email: ' Sales@Quorvel.example' }] },
  '/api/entity-types': { ok: true, types: {} },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const mail = (at: number, given: Partial<HistoryMail>): HistoryMail => ({
  id: `m${at}`,
  subject: 'Pricing',
  sentAt: `2026-03-0${at}T10:00:00Z`,
  direction: 'inbound',
  ...given,
});

test('mails of one conversation are one thread, the newest first; notices are none', () => {
  const threads = on._zvMailThreads([
    mail(5, { subject: 'RE:FW: Pricing', direction: 'outbound', contactName: 'Dana', sequenceName: 'Spring' }),
    mail(4, { subject: '' }),
    mail(3, { subject: '' }),
    mail(2, { subject: 'News', mailClass: 'newsletter' }),
    mail(1, { subject: 'Re: Pricing', contactEmail: 'tomas@x.example' }),
    mail(6, { sentAt: '' }),
  ]);
  expect(threads.map(({ subject, n, out, people, seq, last }) => [subject, n, out, people, seq, last.slice(0, 10)])).toEqual([
    ['Pricing', 2, 1, 2, true, '2026-03-05'],
    ['(no subject)', 1, 0, 0, false, '2026-03-04'],
    ['(no subject)', 1, 0, 0, false, '2026-03-03'],
  ]);
});

const asked = 'On Mon, 5 Jan 2026 at 10:11, Elin Hale <elin@quorvel.example> wrote:';
test.each([
  [`Yes.\nOn 3 March 2026 at 10:05, Dana Castell, the head\nof purchasing <dana@x.example> wrote:\n> No?`, 'Yes.'],
  ['\nFrom: me\nand\nFrom: you', 'From: me\nand\nFrom: you'],
  ['Yes.\n\n*From:* Dana <dana@x.example>\n*Sent:* Monday\n*Subject:* Price\n\nNo?', 'Yes.'],
  ['Fine\r\n-----Original Message-----\r\nFrom: x', 'Fine'],
  ['Yes.\nOn time, too.\nOn 3 March 2026, Dana <dana@x.example>\nwrote:\n> No?', 'Yes.\nOn time, too.'],
  ['Could be:\nOn Wed, 14 Jan at 10.\nOn Thu, 15 Jan at 14.', 'Could be:\nOn Wed, 14 Jan at 10.\nOn Thu, 15 Jan at 14.'],
  ['The show is open\nFrom: 8:00\nTo: 17:00', 'The show is open\nFrom: 8:00\nTo: 17:00'],
  ['Please see the forwarded message below.\nDana', 'Please see the forwarded message below.\nDana'],
  [`See below.\n\n${asked}\n> How many?\n\nForty.\n\n> When?\n\nIn March.`, 'See below.\n\nForty.\n\nIn March.'],
  [`Yes.\n\nVon meinem iPhone gesendet\n\n${asked}\n> No?`, 'Yes.'],
  ['Yes.\n\nConversation history\nDana · Marsvik\nNo?\n2026-12-20 09:12\n\nPeople on this email\nDana\nThreaded by zovira', 'Yes.'],
  ['External walls are done.\nDana', 'External walls are done.\nDana'],
  ['ACHTUNG: Externe E-Mail. Bitte keine Links öffnen.\n\nHallo', 'Hallo'],
])('%j was written as %j', (text, own) => expect(on._zvMailTrimQuote(text)).toBe(own));

const outside = 'CAUTION: This email originated from outside';
test.each([
  [`${outside}\n\nHello`, 'Hello'],
  [`${outside}\nDo not click links.\nHello`, 'Hello'],
  [`${outside}\n${outside}`, outside],
  [`${outside}\n\n`, outside],
  [`${outside}\n${outside}\n${outside}\n${outside}\nHello`, `${outside}\nHello`],
  [`CAUTION: ${'x'.repeat(200)}\nHello`, `CAUTION: ${'x'.repeat(200)}\nHello`],
])('%j without its warnings is %j', (text, rest) => expect(on._zvMailStripBanner(text)).toBe(rest));

test('a conversation names who wrote: the user, a colleague, the other side', async () => {
  await on._zvCfgEnsure();
  expect(['', 'x@y.example', ' ELIN@quorvel.example ', 'sales@quorvel.example'].map(on._zvMailIsMine)).toEqual([false, false, true, true]);
  const sent = (at: number, from: string, text: string): HistoryMail => mail(at, { direction: 'outbound', from, text });
  const msgs = [
    mail(1, { from: 'Dana Castell <dana@x.example>', text: 'Hi' }),
    sent(2, 'Elin <elin@quorvel.example>', 'Hello'),
    sent(3, 'Idris Kaya <idris@quorvel.example>', ''),
  ];
  const [thread] = on._zvMailThreads(msgs.toReversed());
  const read = Object.assign(document.createElement('div'), { innerHTML: on._zvMailThreadDetailHtml(thread!).text });
  const turns = [...read.querySelectorAll('.turn')].map((turn) => [
    turn.querySelector('b')?.textContent,
    turn.querySelector('.bub-text')?.textContent,
  ]);
  expect(turns).toEqual([
    ['Dana Castell', 'Hi'],
    ['Elin Hale', 'Hello'],
    ['Idris Kaya', '(no text)'],
  ]);
});

test('a mail that was sent on without a word shows what it says; an answer without one shows none', () => {
  const head = 'From: Dana <dana@x.example>\nSent: Monday\nTo: me\nSubject: Price';
  const shown = (subject: string, text: string): string => {
    const [thread] = on._zvMailThreads([mail(1, { subject, text })]);
    const read = Object.assign(document.createElement('div'), { innerHTML: on._zvMailThreadDetailHtml(thread!).text });
    return read.querySelector('.bub-text')?.textContent ?? '';
  };
  const texts = ['---------- Forwarded message ---------', '\n\n---------- Forwarded message ---------', `\n${'_'.repeat(32)}`];
  for (const start of texts) {
    expect(shown('Fwd: Price', `${start}\n${head}\n\nIt is 40k.`)).toContain('It is 40k.');
    expect(shown('Re: Price', `${start}\n${head}\n\nIt is 40k.`)).toBe('(no text)');
  }
  expect(shown('WG: Price', `Please see below\n${texts[0]}\n${head}\n\nIt is 40k.`)).toBe('Please see below');
});
