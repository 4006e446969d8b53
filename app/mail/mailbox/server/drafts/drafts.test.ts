import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { aiTools } from '#ai/tools/server/door.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startMicrosoft } from '../../../../../services/stand-ins/microsoft.ts';
import type { MailToSend } from '../../shared/outgoing.ts';
import { outlookDraftRun, outlookDrafts, sendOutlookDrafts } from '../../shared/outlook-drafts.ts';
import { makeDraftFor } from '../../shared/triage-drafts.ts';
import { mailbox } from '../index.ts';
import { _imapParseMessage } from '../mime/parse-message.ts';
import { fileName, pickTo, tidy, toHtml } from './chat-draft.ts';

const contacts = [
  { firstName: 'John', lastName: 'Smith', email: 'john@harlow.com' },
  { name: 'John Smith', email: 'JOHN@harlow.com' },
  { firstName: 'Sam', lastName: 'Ray', email: 'ray@harlow.com' },
  { firstName: 'Sam', lastName: 'Moss', email: 'moss@harlow.com' },
  { firstName: 'Zoë', lastName: 'Ørn', email: 'contact@orlick.com' },
  { firstName: 'Dr. Jean-Luc', lastName: 'Huber', email: 'jean@harlow.com' },
  { firstName: 'Anna', lastName: 'van der Berg', email: 'berg@harlow.com' },
  { firstName: 'Huber', lastName: 'Moss', email: 'hm@harlow.com' },
  { email: 'nameless@harlow.com' },
];

test.each([
  ['john@example.com', 'John Smith', 'john@harlow.com'],
  ['john.smith@company.com', '', 'john@harlow.com'],
  ['', 'Sam', ''],
  ['', 'zoe', 'contact@orlick.com'],
  ['contact@orlick.com', 'Anybody', 'contact@orlick.com'],
  ['contact@tallis.com', '', ''],
  ['new@tallis.com', 'Sam Ray', 'new@tallis.com'],
  ['', 'Jean-Luc', 'jean@harlow.com'],
  ['', 'Herr Jean-Luc Huber', 'jean@harlow.com'],
  ['', 'Herr Huber', 'jean@harlow.com'],
  ['', 'Frau van der Berg', 'berg@harlow.com'],
  ['', 'Ørn', 'contact@orlick.com'],
  ['', 'Mr. Moss', ''],
  ['', '', ''],
  ['a@tallis.com\r\nBcc: b@tallis.com', '', ''],
])('"%s" named "%s" is written to at "%s"', (email, name, found) => expect(pickTo(email, name, contacts).email).toBe(found));

test.each([
  ['Hi Bo, it is ready. Best regards, Ann', 'Hi Bo,\n\nit is ready.\n\nBest regards,'],
  ['Dear Dr. Lee,\r\nIt is ready.\n\n\n\nThanks,\n[Your Name] {{ sender_title }}', 'Dear Dr. Lee,\n\nIt is ready.\n\nThanks,'],
  ['It is ready. Thanks for waiting', 'It is ready. Thanks for waiting'],
  ['Who signs?\nAnn', 'Who signs?\nAnn'],
  ['Hallo Bo,\n\nbis bald.\n\nMit freundlichen Grüßen\nAnn', 'Hallo Bo,\n\nbis bald.\n\nMit freundlichen Grüßen'],
  ['<p>Hi Bo, ready. Best, Ann</p>', '<p>Hi Bo, ready. Best, Ann</p>'],
])('the body %j is laid out', (body, tidied) => expect(tidy(body, 'ann')).toBe(tidied));

test.each(['Kind regards,', 'Viele Grüße,\nAnn'])('%j goes where the signature begins with a sign-off of its own', (end) =>
  expect(tidy(`Hi Bo,\n\nit is ready.\n\n${end}`, 'Best regards,')).toBe('Hi Bo,\n\nit is ready.'),
);

test('paragraphs are escaped and their addresses linked', () => {
  expect(toHtml('1 < 2\nat https://a.example/?b&c.\n\nEnd')).toBe(
    '<p style="margin:0 0 12px">1 &lt; 2<br>at <a href="https://a.example/?b&amp;c">https://a.example/?b&amp;c</a>.</p>\n<p style="margin:0 0 12px">End</p>',
  );
  expect(toHtml('„https://a.example/Pier_(harbor)“, [our plan](https://b.example)')).toBe(
    '<p style="margin:0 0 12px">„<a href="https://a.example/Pier_(harbor)">https://a.example/Pier_(harbor)</a>“, <a href="https://b.example">our plan</a></p>',
  );
  expect(toHtml('<p>[Plan](https://a.example)</p>')).toBe('<p><a href="https://a.example">Plan</a></p>');
  expect(fileName('../Ann Lee', new Date('2026-12-21T19:21:24.5Z'))).toMatch(/^ai_draft____Ann_Lee_2026-12-21T19-21-24_[0-9a-f]{6}\.eml$/);
});

test('the chat’s draft is a file that a mail program opens unsent, and a draft in the inbox', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ signature: 'Ann Lee\nQuill' });
  await app.store.put('contact', { id: 'zoe', ...contacts[4] });
  const input = {
    subject: 'Café\nBcc: x@y.com',
    body: 'Hi Zoë, ready. Best, Ann Lee',
    contact_name: 'Zoë Ørn',
    cc: 'bo@harlow.com; user@harlow.com',
  };
  const { result } = await app.use(aiTools).executeAiTool('draft_email', input);
  expect(result).toMatch(/^✓ Drafted .* to contact@orlick\.com\./s);
  const [draft] = app.store.getAll('email_send');
  expect(draft).toMatchObject({ status: 'draft', contactId: 'zoe', to: 'contact@orlick.com' });
  const raw = readFileSync(join(app.dataDir, draft!.emlPath!));
  const { headers, body } = _imapParseMessage(raw);
  expect(raw.every((byte) => byte < 128)).toBe(true);
  expect(Object.fromEntries(headers)).toMatchObject({ 'x-unsent': '1', subject: 'Café Bcc: x@y.com', cc: 'bo@harlow.com' });
  expect([headers.get('to'), body.split(/\n+/)]).toEqual([
    expect.stringMatching(/Zoë Ørn"? <contact@orlick/),
    ['Hi Zoë,', 'ready.', 'Best,', 'Ann Lee', 'Quill'],
  ]);
});

test('a draft holds the mail alone, as people write one, and leaves nobody out in silence', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('contact', { id: 'john', ...contacts[0] });
  const draft = async (more: object): Promise<string> =>
    (await app.use(aiTools).executeAiTool('draft_email', { subject: 'Deck', contact_name: 'John Smith', ...more })).result;
  const body =
    'Here’s a draft of the email:\n\nSubject: Deck\n\nHi John,\n\nthe **deck** is on [our site](https://quill.com/deck) until [Date].\n\nBest,';
  expect(await draft({ body, cc: 'Sam Ray <ray@harlow.com>, John Smith' })).toMatch(
    /Copies go to ray@harlow\.com, john@harlow\.com\. Tell the user .*: \[Date\]\./,
  );
  expect(app.store.getAll('email_send')[0]).toMatchObject({
    body: expect.stringMatching(/^Hi John,\s+the deck is on\s+our site/),
    bodyHtml: expect.stringContaining('>our site</a>'),
  });
  await draft({ body: String.raw`Hi John,\n\nhere it is.\n\nBest,` });
  expect(app.store.getAll('email_send')[1]?.body).toMatch(/^Hi John,\n\nhere it is\.\n\nBest,/);
  await app.store.put('contact', { id: 'huber', firstName: 'Dr.', lastName: 'Huber', email: 'huber@harlow.com' });
  expect(await draft({ body, contact_name: 'Dr. Huber' })).toContain('to huber@harlow.com');
  for (const [at, id] of ['ray', 'moss'].entries()) await app.store.put('contact', { id, ...contacts[2 + at] });
  expect(await draft({ body, contact_name: 'Sam' })).toContain(
    'several people go by that name. Ask the user which is meant: Sam Ray (ray@harlow.com), Sam Moss (moss@harlow.com)',
  );
  expect(await draft({ body, contact_email: 'john@harlow.com, ray@harlow.com' })).toMatch(/^Nothing was drafted/);
});

test('the first draft that names a mail, or replies to its sender, answers it', () => {
  const draftFor = makeDraftFor([
    null,
    { id: 'sent', status: 'sent', inReplyToEmailId: 'm1' },
    { id: 'to ann', kind: 'reply', to: 'Ann@harlow.com', inReplyToEmailId: 'm0' },
    { id: 'names it', inReplyToEmailId: 'm1', to: 'bo@harlow.com' },
  ]);
  expect([draftFor('m1', 'ann@harlow.com'), draftFor('m1', 'bo@harlow.com'), draftFor('m2', 'bo@harlow.com')]).toEqual([
    'to ann',
    'names it',
    '',
  ]);
});

test('of several drafts in Outlook, one to somebody who opted out meanwhile stays there; one that is sent alone leaves', async () => {
  const optedOut = new Set<string>();
  const whyHeld = ({ purpose, to }: Pick<MailToSend, 'purpose' | 'to'>): string =>
    purpose === 'outreach' && to.some((one) => optedOut.has(one)) ? 'opted out of email' : '';
  const [app, microsoft] = await Promise.all([startTestApp([mailbox, { mail: { whyHeld } }]), startMicrosoft()]);
  onTestFinished(async () => void (await Promise.all([app.close(), microsoft.close()])));
  await app.saveConfig({ ...microsoft.settings, outlookClientId: 'client', outlookOAuth: { refreshToken: 'refresh' } });
  for (const id of ['ann', 'bo']) {
    const toRecipients = [{ emailAddress: { address: `${id}@harlow.example` } }];
    microsoft.put({ id, source: '', folder: 'drafts', subject: `Offer ${id}`, toRecipients });
  }
  const due: (() => unknown)[] = [];
  app.after = (_name, _ms, work) => void due.push(work);
  await app.api(sendOutlookDrafts, { ids: ['ann', 'bo'] });
  await due[0]!();
  optedOut.add('bo@harlow.example');
  await due[1]!();
  const errors = ['Offer bo: not sent, opted out of email'];
  expect(await app.api(outlookDraftRun, {})).toMatchObject({ run: { done: 1, failed: 0, held: 1, errors } });
  await app.api(sendOutlookDrafts, { ids: ['bo'] });
  await due.at(-1)!();
  expect(microsoft.sent).toHaveLength(2);
});

test('Outlook’s drafts leave one by one with their pauses; one refused stops no other, and none leaves twice', async () => {
  const [app, microsoft] = await Promise.all([startTestApp([mailbox]), startMicrosoft()]);
  onTestFinished(async () => void (await Promise.all([app.close(), microsoft.close()])));
  const ids = ['a=1', 'b', 'c'];
  expect(await app.api(sendOutlookDrafts, { ids })).toMatchObject({ ok: false, error: expect.stringMatching(/not connected/i) });
  await app.saveConfig({ ...microsoft.settings, outlookClientId: 'client', outlookOAuth: { refreshToken: 'refresh' } });
  const toRecipients = [{ emailAddress: { address: 'ann@harlow.example' } }];
  for (const id of ids) microsoft.put({ id, source: '', folder: 'drafts', subject: `Offer ${id}`, ...(id !== 'b' && { toRecipients }) });
  const due: { ms: number; work(): unknown }[] = [];
  app.after = (_name, ms, work) => void due.push({ ms, work });

  const presses = await Promise.all([1, 2].map(() => app.api(sendOutlookDrafts, { ids, pauses: [30, 90] })));
  expect(presses.filter(({ ok }) => ok)).toHaveLength(1);
  const steps = [];
  for (let step = 0; step < 3; step += 1) {
    await due[step]!.work();
    steps.push([due[step]!.ms, microsoft.sent.length]);
  }
  expect(steps).toEqual([
    [0, 1],
    [30_000, 1],
    [90_000, 2],
  ]);
  const errors = ['Offer b: At least one recipient is required.'];
  expect(await app.api(outlookDraftRun, {})).toEqual({ ok: true, run: { total: 3, done: 2, failed: 1, held: 0, errors, running: false } });
  expect(app.lines).toContain(`[outlook-drafts] staggered send finished: 2 sent, 1 failed — ${errors[0]}`);

  microsoft.put({ id: 'c', source: '', folder: 'drafts', toRecipients });
  expect(await app.api(outlookDrafts, {})).toEqual({ ok: true, drafts: [{ id: 'b', subject: 'Offer b', to: '' }] });
  expect(await app.api(sendOutlookDrafts, { ids: ['a=1', 'c'] })).toMatchObject({ ok: false });
  await due[3]!.work();
  expect([due[3]!.ms, await app.api(outlookDraftRun, {})]).toEqual([300_000, { ok: true, run: null }]);
});
