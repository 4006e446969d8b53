import { expect, test } from 'vitest';
import { _extractBouncedRecipient, _isBounceMessage, diagnosisOf, isDeliveryReport, isFinalFailure, isRefusal } from './bounce.ts';
import { _trackClickBase } from './hosted.ts';
import { _triageClassify, _triageImports, asksToUnsubscribe } from './intent.ts';
import { classify, noteText } from './relay-bounce.ts';
import { _oooParse, hasLeft } from './replies.ts';
import { _sigHarvest } from './signature-facts.ts';
import { classifyRow } from './scanner-clicks.ts';
import type { EmailTrack } from './track.ts';
import { _utmTag } from './utm.ts';

const quote = '\n\nOn Mon, Jan 4, 2027 at 9:00 AM Me <me@quill.example> wrote:\n> Any news? Call +1 503 555 0100\n> Unsubscribe.';

test.each([
  ['Thanks, not interested right now', 'objection'],
  ['Could we circle back next quarter?', 'not_now'],
  ['Sounds good?', 'interested'],
  [`Thanks, noted.${quote}`, 'reply'],
  ['It is signed: https://sign.example/view?id=12', 'reply'],
  ['納期はいつになりますか。', 'question'],
  ['納期は？', 'question'],
])('the intent of %j is %s', (body, cat) => expect(_triageClassify('Re: Hello', body).cat).toBe(cat));

test('who says that they want no more mail opts out, in any language; who writes of something else does not', () => {
  const bodies = [
    `Unsubscribe${quote}`,
    'Please take me off your mailing list, thanks',
    'Bitte abmelden.',
    'Hi Elin,\nplease take me off your list.\nThanks\nEva Holm',
    'Not interested, stop emailing me!',
    'How did you get my address? Take me off your list or I will report you.',
    'Remove me from this list immediately',
    'Guten Tag,\n\nbitte nehmen Sie mich aus Ihrem Verteiler.\n\nMit freundlichen Grüßen\nJens Vogt',
    'Merci de ne plus me contacter.',
    'Please don’t email me again',
    'STOP',
    'Unsubscribe\n\nEva Holm\nHead of Purchasing\nMarsvik Seafood Inc.',
    'Hi Elin,\n\nPlease unsubscribe.',
    'No thanks, please unsubscribe.',
    'Please remove me from future emails.',
    'Remove from mailing list',
    'Do not contact me.',
    'Please do not send any more emails.',
    'How do I unsubscribe?',
    'Merci de ne plus m’envoyer de mails.',
    'Bonjour,\n\nje ne souhaite plus recevoir vos mails.',
    'No deseo recibir más correos.',
    'Por favor, darme de baja de su lista.',
    'Favor retirarme de la base de datos.',
    '山田様\n\n今後、メールの配信を停止していただけますでしょうか。\n\n佐藤',
    '営業メールは不要です。',
    'もうメールを送らないでください。',
  ];
  const others = [
    'Please remove me from the cc of that thread',
    'We cannot come on Thursday. Please remove me from the guest list.',
    'Stop! The address is wrong.',
    'STOP\n\nThe address is wrong.',
    'Hi Elin I did not unsubscribe',
    'No unsubscribe',
    'Please do not email me the drawings, use the portal.',
    'Do not contact me about it, Ruth decides.',
    'No deseo recibir más productos de este color.',
    'Je ne souhaite plus recevoir la version papier.',
    'ご連絡は不要です。',
    '配信停止をご希望の方はこちら',
    'メールの件、作業を中止してください。',
    quote,
  ];
  expect([...bodies, ...others].filter((body) => asksToUnsubscribe('Re: Hello', body))).toEqual(bodies);
  expect(_triageClassify('AW: Hello', bodies[7]!).cat).toBe('unsubscribe');
});

test('imported replies wait until the user has written again', () => {
  const at = (days: number): string => new Date(Date.now() - days * 86_400_000).toISOString();
  const reply = (id: string, from: string, subject = 'Re: x') => ({ id, status: 'received', from, subject, date: at(2) });
  const sends = [
    reply('a', '"Holm, Ann" <ann@x.io>'),
    reply('b', 'ben@x.io'),
    reply('c', 'cy@quill.example'),
    reply('d', 'di@x.io', ' Accepted : Call'),
  ];
  const written = [
    { id: 's', status: 'sent', to: 'Ben <ben@x.io>', sentAt: at(1) },
    { id: 't', status: 'draft', to: 'ann@x.io', sentAt: at(1) },
  ];
  expect(_triageImports([...sends, ...written], [], 21, new Set(['quill.example']))).toMatchObject([{ id: 'a', fromName: 'Ann Holm' }]);
});

const daemon = 'MAILER-DAEMON@mx.example';
test.each([
  [{ from: daemon, subject: 'Undeliverable: Hi' }, [true, true, true]],
  [{ from: 'postmaster@x.io', subject: 'Hi', body: '550 user unknown' }, [true, true, true]],
  [{ from: 'ann@x.io', subject: 'Hi', body: '550 user unknown' }, [false, false, true]],
  [{ from: 'ann@x.io', subject: 'Undeliverable parcels' }, [true, false, true]],
  [{ dsnText: 'Action: delayed\nStatus: 4.4.1', body: 'user unknown' }, [true, true, false]],
  [{ from: daemon, subject: 'Delivery Status Notification (Delay)', body: 'mailbox is full' }, [true, true, false]],
])('%j: a bounce, a report, final', (mail, told) => {
  expect([_isBounceMessage(mail), isDeliveryReport(mail), isFinalFailure(mail)]).toEqual(told);
});

test.each([
  ['5.2.2 mailbox full', true],
  ['5.7.1 Message rejected as spam', true],
  ['5.3.4 message too large', true],
  ['5.4.5 Daily user sending limit exceeded', true],
  ['You have reached a limit for sending mail. Your message was not sent.', true],
  ['5.7.26 This mail has been blocked because the sender is unauthenticated', true],
  ['5.7.1 Service unavailable; Client host [192.0.2.1] blocked using zen.spamhaus.org', true],
  ['550 5.7.1 Message blocked due to its content', true],
  ['550 Administrative prohibition - envelope rejected', true],
  ['550 5.7.1 TRANSPORT.RULES.RejectMessage; the message was rejected by organization policy', true],
  ['554 5.4.14 Hop count exceeded - possible mail loop', true],
  ['5.1.1 user unknown', false],
  ['550 5.4.1 Recipient address rejected: Access denied', false],
  ['5.1.1 Recipient address rejected by anti-spam.harlow.example', false],
  ['5.7.1 Recipient not authorized', false],
])('%j refuses the mail and not its address: %s', (told, refused) => expect(isRefusal(told)).toBe(refused));

test('a mail that was refused for good is not told as delayed', () => {
  const outcome = { to: 'ann@x.io', contactId: '', retargeted: false, exhausted: false, cancelled: 0 };
  const noteOf = (status: string, reason: string): string => {
    const report = { to: 'ann@x.io', status, reason };
    return noteText(report, { ...outcome, kind: classify(report) });
  };
  expect(noteOf('5.2.2', 'mailbox full')).toBe('Email bounced: ann@x.io (5.2.2 mailbox full)');
  expect(noteOf('4.2.2', 'mailbox full')).toBe('Delivery delayed to ann@x.io (4.2.2 mailbox full)');
});

test('the failed address is the one that the report states, else one that was written to', () => {
  const dsnText = 'Final-Recipient: rfc822; ben@x.io\nAction: delivered\n\nFinal-Recipient: rfc822; <Ann@x.io>\nAction: failed';
  expect(_extractBouncedRecipient({ dsnText, body: 'Warning' })).toBe('ann@x.io');
  const passedOn = 'Original-Recipient: rfc822; ann@x.io\nFinal-Recipient: rfc822; aholm@x.onmicrosoft.example\nAction: failed';
  for (const told of [passedOn, passedOn.split('\n').toSorted().join('\n')])
    expect(_extractBouncedRecipient({ dsnText: told }, new Set(['ann@x.io']))).toBe('ann@x.io');
  const folded =
    'Diagnostic-Code: smtp; 550-5.7.1 Our system has detected that this\n 550-5.7.1 message is likely unsolicited mail.\nAction: failed';
  expect(diagnosisOf({ dsnText: folded })).toContain('this 550-5.7.1 message is likely unsolicited mail.');
  expect(_extractBouncedRecipient({ body: 'From: me@quill.example To: ann@x.io' }, new Set(['ann@x.io']))).toBe('ann@x.io');
});

test.each([
  ['I am out of the office from Dec 23 and will return on Monday, January 4th. Please contact Ben Ode.', '2027-01-04', 'Ben Ode'],
  ['Away until 1/11. For anything urgent email ben@x.io', '2027-01-11', 'ben@x.io'],
  ['On leave through 30 December 2026.', '2026-12-31', ''],
  ['I will get back to you. Back on Tuesday.', '2026-12-29', ''],
  ['I am away.', '', ''],
  ['Ich bin bis zum 5. Januar 2027 nicht im Büro. Bitte wenden Sie sich an ben@x.io.', '2027-01-05', 'ben@x.io'],
  ['Ab dem 6. Januar bin ich wieder für Sie da.', '2027-01-06', ''],
  ['Ich bin vom 21.12. bis 08.01. im Urlaub.', '2027-01-08', ''],
  ['Je suis absent jusqu’au 1er février. Merci de contacter ben@x.io', '2027-02-01', 'ben@x.io'],
  ['Estaré de vacaciones hasta el 4 de enero.', '2027-01-04', ''],
  ['Ik ben afwezig tot 11 januari.', '2027-01-11', ''],
  ['Ich bin ab dem 23.12.2026 nicht im Büro und ab dem 04.01.2027 wieder erreichbar.', '2027-01-04', ''],
  ['En congés du 24 décembre au 3 janvier inclus.', '2027-01-04', ''],
  ['Out from 28/12, back on 04/01/2027', '2027-01-04', ''],
  ['I’m away until Jan. 11. Thanks for your patience!', '2027-01-11', ''],
  ['I will be traveling Wed 12/30 - Tue 1/5.', '2027-01-05', ''],
  ['Out of office Monday, December 28 – Friday, January 8.', '2027-01-08', ''],
  ['I am out 12/28-1/5.', '2027-01-05', ''],
  ['I am out until the 4th.', '2027-01-04', ''],
  ['Out of the office from the 28th to the 8th of January.', '2027-01-08', ''],
  ['I am out of the office January 4-8, 2027.', '2027-01-08', ''],
  ['Away 28-31 December', '2026-12-31', ''],
  ['I am out Dec 28-Jan 2.', '2027-01-02', ''],
  ['Ich bin vom 4.-8.1. im Urlaub.', '2027-01-08', ''],
  ['Im Urlaub: 28.12.-8.1.', '2027-01-08', ''],
  ['I am out Monday to Wednesday.', '2026-12-30', ''],
  ['I work Monday through Thursday.', '', ''],
  ['Wir sind Montag bis Freitag von 8 bis 17 Uhr für Sie da.', '', ''],
  ['I am away from January 4 to 5 February.', '2027-02-05', ''],
])('the absence %j', (body, returnAt, delegate) => {
  expect(_oooParse('Automatic reply: Hello', body, new Date(2026, 11, 26))).toEqual({ returnAt, delegate });
});

test('who is back on a day is not away for a month more where their notice still stands on that day', () => {
  const returnOf = (day: string): string | undefined =>
    _oooParse('Automatic reply: Hello', `Back on the ${day}.`, new Date(2028, 1, 29))?.returnAt;
  expect(['28th', '29th', '30th', '4th'].map(returnOf)).toEqual(['2028-02-28', '2028-02-29', '2028-03-30', '2028-03-04']);
});

test('an automatic answer under the user’s own subject is an absence if it names a day of return', () => {
  const returnOf = (body: string): string | undefined => _oooParse('Re: Hello', body, new Date(2026, 11, 26), true)?.returnAt;
  expect(returnOf('Thanks! I’m taking some time off and will be back on Monday, January 4.')).toBe('2027-01-04');
  expect(returnOf('We have your request and will get back to you by Monday.')).toBeUndefined();
});

test.each([
  ['Tom Harker has left Harlow Foods. Someone will get back to you.', true],
  ['Herr Vogt arbeitet nicht mehr bei uns.', true],
  ['Je ne fais plus partie de la société.', true],
  ['Frau Weber hat das Unternehmen zum 30.11. verlassen.', true],
  ['Ann Holm left the company on October 31. Please write to ben@x.io.', true],
  ['I’ve left Harlow! Kim Ode has taken over.', true],
  ['Ann Holm doesn’t work here anymore.', true],
  ['I’ve moved on from Harlow Foods.', true],
  ['Ann Holm is no longer an employee of Harlow Foods.', true],
  ['Herr Vogt ist nicht mehr in unserem Unternehmen.', true],
  ['Thanks for your mail. I am now retired.', true],
  ['We have moved and are no longer at 12 Main Street.', false],
  ['I am not working on Fridays anymore.', false],
  ['I am no longer at my desk today.', false],
  ['I have left early today.', false],
  ['My last day at work was December 22; I return on January 4.', false],
  ['Kim has left the company. While I am away, write to ben@x.io', false],
])('%j tells of a departure: %s', (words, left) => expect(hasLeft(words)).toBe(left));

test('a signature is read, and never the quoted one', () => {
  const body = `Yes.\n\nBest,\nAnn Holm\nHead of Purchasing | Marsvik\nFax: 503 555 0199\nM: (503) 555-0148\nwww.marsvik.example${quote}`;
  const html = '<a href="https://linkedin.com/in/me-quill">a</a><a href="https://linkedin.com/in/annholm">b</a>';
  const found = {
    title: 'Head of Purchasing',
    phone: '(503) 555-0148',
    companyUrl: 'https://marsvik.example',
    linkedIn: 'https://www.linkedin.com/in/annholm',
  };
  expect(_sigHarvest(body, html, 'ann@marsvik.example', 'Ann Holm')).toEqual(found);
  const abroad = 'Yes.\n\n*Sean O’Brien*\n*Sales Director* | O’Brien & Sons\nCustomer no. 45001234\nTel. 0711/123 45-67';
  expect(_sigHarvest(abroad, '', 'sean@x.io', "Sean O'Brien")).toMatchObject({ title: 'Sales Director', phone: '0711/123 45-67' });
  const formal = 'Sure.\n\nDr. Ann M. Holm, PhD\nChief Buyer\n503-555-0148\nmarsvik.example';
  const ofHers = { title: 'Chief Buyer', phone: '503-555-0148', companyUrl: 'https://marsvik.example' };
  expect(_sigHarvest(formal, '', 'ann@marsvik.example', 'Ann Holm')).toMatchObject(ofHers);
  // An assistant signs with a title and a number of their own.
  const byOthers = ['Yes.', 'Ann Holm will join you.\n\nBest,\nKim Ode\nExecutive Assistant\n503-555-0177'];
  const ofOthers = byOthers.flatMap((words) => Object.values(_sigHarvest(words + quote, '', 'ann@marsvik.example', 'Ann Holm')));
  expect(ofOthers.join('')).toBe('');
});

test('a scanner clicks too soon, in a sweep, or together with a colleague', () => {
  const at = (seconds: number): string => new Date(1.8e12 + seconds * 1000).toISOString();
  const row = (id: string, first: number, more: Partial<EmailTrack> = {}): EmailTrack => ({
    id,
    toKey: `${id}@x.io`,
    sentAt: at(0),
    clickCount: 1,
    firstClickAt: at(first),
    ...more,
  });
  const verdicts = [
    classifyRow(row('a', 2)),
    classifyRow(row('a', 600, { clickCount: 3 })),
    classifyRow(row('a', 600, { lastUa: 'A' }), [row('b', 602)]),
    classifyRow(row('a', 600, { lastUa: 'A' }), [row('b', 602, { lastUa: 'B' }), row('c', 601, { toKey: 'A@x.io' })]),
    classifyRow(row('a', 600, { clickCount: 3, lastClickAt: at(660) })),
  ];
  expect(verdicts.map(({ why }) => why)).toEqual([
    'clicked 2 s after the send',
    '3 clicks within 1 s',
    'a colleague at x.io clicked within 2 s, same browser',
    '',
    '',
  ]);
});

test('the click service follows from the pixel’s, and only the own site is tagged', () => {
  const bases = ['https://t.io/px?v=1', 'https://px-a.t.io/x', 'https://t.io/open'].map((trackPixelBase) =>
    _trackClickBase({ trackPixelBase }),
  );
  expect(bases).toEqual(['https://t.io/cl?v=1', 'https://cl-a.t.io/x', '']);
  expect(_utmTag('https://www.zovira.com/z?src=a&b=1#top', 'zone', { campaign: 'a b' })).toBe(
    'https://www.zovira.com/z?b=1&utm_source=zovira&utm_medium=zone&utm_campaign=a%20b#top',
  );
  expect(_utmTag('https://zovira.com.x.io/', 'zone')).toBe('https://zovira.com.x.io/');
});
