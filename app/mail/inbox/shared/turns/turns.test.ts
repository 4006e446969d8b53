import { describe, expect, test } from 'vitest';
import { _emailThreadSegments } from '#mail/mailbox/shared/reading/segments.ts';
import { _zvBareAddr, writtenName } from './names.ts';
import { _mailGroupThreads, answeringSubject, type Groupable } from './threads.ts';
import { _zvStripEmbeddedHistory, _zvTopOf } from './trimming.ts';
import { type Spoken, threadTurns, turnTime } from './turns.ts';

const self = { addresses: ['elin.hale@quorvel.example'], names: ['Elin Hale'] };
const elin = 'Elin Hale <elin.hale@quorvel.example>';
const dana = 'Dana Castell <dana@marsvik.example>';

describe('twelve mails from four mail programs', () => {
  const quoted = (text: string): string => text.replace(/^/gm, '> ');
  const day = (at: number): string => `Oct ${at + 1}, 2026`;
  /** Each writer's program quotes the mail before in its own way. */
  const writers: [from: string, quote: (from: string, at: number, text: string) => string][] = [
    [dana, (from, at, text) => `On Mon, ${day(at)} at 9:00\u202fAM ${from}\nwrote:\n\n${quoted(text)}`],
    [elin, (from, at, text) => `${'_'.repeat(32)}\nFrom: ${from}\nSent: ${day(at)} 9:00 AM\nTo: All\nSubject: RE: Sensors\n\n${text}`],
    [
      '"Whitlock, Tomas" <tomas@marsvik.example>',
      (from, at, text) => `Sent from my iPhone\n\n${quoted(`On ${day(at)}, at 09:00, ${from} wrote:\n\n${text}`)}`,
    ],
    [
      'Ирина Волкова <irina@volga.example>',
      (from, at, text) => `-----Original Message-----\nFrom: ${from}\nDate: ${day(at)} 09:00\nSubject: Sensors\n\n${text}`,
    ],
  ];
  const said = [
    'Can you quote two trucks and four dock doors?',
    'Quote attached. One gateway serves trucks and docks.',
    'Thanks',
    'Доставка займёт две недели, включая таможню.',
    'Thanks for the split by site, that helps us a lot.',
    'Yes.',
    'Both trucks are in the yard on the 4th from two o’clock.',
    'Хорошо.',
    'Can the truck sensors arrive before the 9th?',
    'They leave our warehouse on Tuesday and reach you the next morning.',
    'The lift is free that afternoon.',
    'Счёт отправлю завтра утром.',
  ];
  let earlier = '';
  const mails = said.map((words, at): Spoken => {
    const [from, quote] = writers[at % 4]!;
    const sent = `2026-10-${String(at + 1).padStart(2, '0')}T09:00:00Z`;
    const signed = at % 4 === 0 ? `${words}\n\nBest regards,\nDana Castell\nPurchasing Manager\n503 555 0148` : words;
    earlier = at ? `${signed}\n\n${quote(writers[(at - 1) % 4]![0], at - 1, earlier)}` : signed;
    const segments = _emailThreadSegments(earlier, from, sent, _zvBareAddr(from));
    return { id: `m${at}`, dir: from === elin ? 'out' : 'in', from, at: sent, segments };
  });
  const expected = said.map((text, at) => [_zvBareAddr(writers[at % 4]![0]), at % 4 === 1 ? 'out' : 'in', text]);
  const read = (given: Spoken[]): string[][] => threadTurns(given, self).map(({ email, dir, text }) => [email, dir, text]);

  test('read as twelve turns, each once, under its own speaker', () => expect(read(mails).reverse()).toEqual(expected));
  test('read the same when only the last three are here, and the others are only quoted', () => {
    expect(read(mails.slice(-3)).reverse()).toEqual(expected);
  });
});

test('a mail to oneself, which was both sent and received, is one turn', () => {
  const note = { from: elin, body: 'Call the yard.', messageId: '<note@quorvel.example>' };
  const mails = [
    { ...note, id: 'snd', dir: 'out' },
    { ...note, id: 'got', dir: 'in' },
    { from: elin, dir: 'in', body: 'And the dock.' },
  ];
  expect(
    threadTurns(mails, self)
      .map(({ mId, text }) => [mId, text])
      .toSorted(),
  ).toEqual([
    ['', 'And the dock.'],
    ['snd', 'Call the yard.'],
  ]);
});

describe('who spoke', () => {
  test.each([
    ['Hale', '', 'in'],
    ['Eli', '', 'in'],
    ['Hale, Elin', '', 'out'],
    ['You', '', 'out'],
    ['Elin Hale', 'thief@evil.example', 'in'],
    ['Anybody', 'Elin.Hale@quorvel.example', 'out'],
    ['', '', 'in'],
  ])('a quote of “%s” <%s> is %s', (who, email, dir) => {
    const segments = [{ text: '' }, { who, email, text: 'Words' }];
    expect(threadTurns([{ dir: 'in', from: dana, segments }], self)[0]?.dir).toBe(dir);
  });
});

describe('a quoted turn', () => {
  const long = 'one two three four five six seven eight nine ten eleven twelve thirteen';
  test.each([
    ['that only begins like a short real one', 'Thanks', 'Thanks, and please send the second quote too', true],
    ['equal to a short real one', 'Thanks!', 'thanks', false],
    [
      'behind a banner',
      'The gateway serves all four dock doors at once.',
      'External mail. The gateway serves all four dock doors at once.',
      false,
    ],
    [
      'that begins as politely',
      'I hope this email finds you well. Could you please send the invoice for the last delivery by Friday?',
      'I hope this email finds you well. Could you quote twenty gates for the new site in Leeds?',
      true,
    ],
    ['whose link a gateway rewrote', 'The quote: https://a.example/7', 'The quote: https://gate.example/?url=a.example%2F7&data=05', false],
    ['that shares 13 of 15 words', long, `alpha bravo ${long.split(' ').reverse().join(' ')}`, false],
    ['that shares 12 of 15 words', long, `alpha bravo charlie ${long.split(' ').slice(1).reverse().join(' ')}`, true],
    ['beside a real one without letters', '👍', 'A thing of its own', true],
  ])('%s', (_, real, quote, isKept) => {
    const turns = threadTurns([{ dir: 'in', segments: [{ text: real }, { who: 'Ann Lee', text: quote }] }], self);
    expect(turns).toHaveLength(isKept ? 2 : 1);
  });

  test('never sorts above the mail that carries it, whatever its clock said', () => {
    const segments = [{ text: 'Answer' }, { who: 'Ann Lee', date: 'Oct 2, 2026 at 11:00 PM', text: 'Question' }];
    expect(threadTurns([{ at: '2026-10-02T01:00:00Z', segments }], self).map(({ text }) => text)).toEqual(['Answer', 'Question']);
  });

  test.each([
    ['Am 05.10.2026 um 10:12', '2026-10-07', '2026-10-05'],
    ['05.10.2026 10:12', '2027-05-11', '2026-10-05'],
    ['05/10/2026 10:12', '2026-10-07', '2026-10-05'],
    ['10/5/2026 10:12 AM', '2026-10-07', '2026-10-05'],
    ['05/10/2026 10:12', '2026-05-11', '2026-05-10'],
    ['Le mar. 3 nov. 2026 à 10:12', '2026-11-05', '2026-11-03'],
    ['5 Oct, 10:12', '2026-10-07', '2026-10-05'],
    ['Il giorno mar 6 gen 2026 alle ore 10:12', '2026-01-09', '2026-01-06'],
    ['wt., 6 paź 2026 o 10:12', '2026-10-09', '2026-10-06'],
    ['Tue, Dec 29 at 10:12', '2027-01-02', '2026-12-29'],
  ])('of “%s” in a mail of %s was written on %s', (date, carried, day) => {
    expect(turnTime({ si: 1, date, mAt: `${carried}T18:00:00Z` })).toBe(Date.parse(`${day}T10:12`));
  });

  test('is told from the app’s own history come back, and only once', () => {
    const body =
      'Fine by me.\n\nConversation history\nDC\nDana Castell · Marsvik\nOK?\n2026-10-01 09:00\nPeople on this email\nDana\nThreaded by zovira';
    const answer = { dir: 'out', from: elin, at: '2026-10-02T09:00:00Z', segments: _emailThreadSegments(body, elin) };
    const asked = { dir: 'in', from: 'Dana Castell <dana@marsvik.example>', at: '2026-10-01T09:00:00Z', body: 'OK?' };
    const said = [
      ['Elin Hale', 'Fine by me.'],
      ['Dana Castell', 'OK?'],
    ];
    for (const thread of [[answer], [asked, answer]])
      expect(threadTurns(thread, self).map(({ who, text }) => [writtenName(who), text])).toEqual(said);
  });
});

describe('a person’s own words', () => {
  test.each([
    ['EXTERNAL: take care\n\nYes.\nOn Monday Ann wrote:\n> No?', 'Yes.'],
    ['Yes.\nOn time, too.', 'Yes.\nOn time, too.'],
    ['Conversation history\nAnn', ''],
    ['A truck.\nFrom: Boston\nTo: Denver\nDate: 5 May', 'A truck.\nFrom: Boston\nTo: Denver\nDate: 5 May'],
    ['Yes.\nFrom: Ann\nSent: Monday\nNo?', 'Yes.'],
  ])('stand at the top of %j', (text, own) => expect(_zvTopOf(text)).toBe(own));

  test.each([
    ['Yes.\n\nBest,\nAnn Lee\nVP Sales\nann@quill.example', 'Yes.\n\nBest,\nAnn Lee'],
    ['Thanks,\nthe first truck is here.\nThe second comes on Friday.', 'Thanks,\nthe first truck is here.\nThe second comes on Friday.'],
    ['CAUTION: outside mail\n\n\nYes.\n> From: Ann\n> Date: Monday\n> Subject: Gates', 'Yes.'],
    ['From: the yard\nto the dock', 'From: the yard\nto the dock'],
    ['Yes.\n---\nConversation history\nAnn', 'Yes.'],
  ])('are quoted from %j', (text, own) => expect(_zvStripEmbeddedHistory(text)).toBe(own));
});

test.each([
  ['RE: AW: Re[2]: Fwd: Tore', 'Re: Tore'],
  ['', 'Re:'],
  ['Return of the trucks', 'Re: Return of the trucks'],
])('%j is answered under %j', (subject, answered) => expect(answeringSubject(subject)).toBe(answered));

test('threads follow the identity headers; a subject joins only the mail of one person', () => {
  const mail = (id: string, given: Partial<Groupable>): Groupable => {
    return { id, at: `2026-10-0${id}T09:00:00Z`, dir: 'in', from: dana, subject: 'Sensors', messageId: `<${id}@x>`, ...given };
  };
  const mails = [
    mail('1', {}),
    mail('2', { subject: 'Another subject now', from: 'tomas@marsvik.example', references: '<lost@x> 1@x' }),
    mail('3', { subject: 'Re: Sensors', from: 'stranger@else.example' }),
    mail('4', { subject: 'RE: Sensors', dir: 'out', from: elin, to: dana, inReplyTo: '<rewritten@x>' }),
    mail('5', {}),
    mail('6', { subject: '', messageId: '' }),
    mail('7', { subject: '', messageId: '' }),
  ];
  const threads = _mailGroupThreads([...mails.toReversed(), ...mails]);
  expect(threads.map(({ key }) => key)).toEqual(['th|7', 'th|6', 'th|5', 'th|1,2,4', 'th|3']);
  expect(threads[3]).toMatchObject({ title: 'Sensors', latest: { id: '4' } });
});
