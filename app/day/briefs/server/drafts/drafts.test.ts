import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { needsOf } from '#book/record-page/shared/needs.ts';
import { updateStatus } from '#book/contacts/shared/contact-routes.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import { convertLead } from '#book/leads/shared/convert.ts';
import { deleteRecord } from '#book/records/shared/record-routes.ts';
import { enrichPeople, markMessage } from '#mail/inbox/shared/routes.ts';
import { autoDrafts } from '#mail/composer/shared/routes.ts';
import { queueWorker } from '#outreach/sequences/server/door.ts';
import { fails, scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { startSmtp } from '../../../../../services/stand-ins/mail.ts';
import { isStaleDraft, staleDraftKeys } from '../../shared/draft-skip.ts';
import { briefAction, morningBrief } from '../../shared/morning-brief.ts';
import { allowSender, draftReply, optOutSender, replyTriage, settleReplies, settleReply, snoozeReply } from '../../shared/reply-triage.ts';
import { readBriefDraft, regenerateDraft, saveBriefDraft, scheduleDraft, sendDraft } from '../../shared/send-draft.ts';
import { settleLeaving } from './send.ts';
import { draftOvernight } from './write.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ userName: 'Elin Hale', userEmail: 'elin@quill.example' });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee', email: 'ann@harlow.example', hot: true });
  return app;
}
async function withMailbox(app: TestApp) {
  const smtp = await startSmtp('elin@quill.example');
  onTestFinished(() => smtp.close());
  await app.saveConfig(smtp.settings);
  return smtp;
}
const ann = [{ type: 'contact', id: 'ann' }];
const draftIds = async (app: TestApp): Promise<string[]> => {
  const brief = await app.api(morningBrief, {});
  return brief.ok ? brief.drafts.map(({ id }) => id) : [brief.error];
};

test('a follow-up is written once, follows the guidance, and goes out once as it was edited', async () => {
  const app = await startApp();
  expect(await app.api(briefAction, { action: 'draft', items: ann })).toMatchObject({ ok: false });
  const [ai, smtp] = [await scriptAi(app, 'Subject: The sensors\n\nHello Ann, shall we talk?'), await withMailbox(app)];
  await app.saveConfig({ followupGuidance: 'Offer a call on Thursdays.' });
  const written = await app.api(briefAction, { action: 'draft', items: ann });
  const id = (written.ok && written.drafts?.[0]?.id) || '';
  expect([written, ai.asked[0]?.all]).toMatchObject([
    { done: 1, drafts: [{ subject: 'The sensors' }] },
    expect.stringContaining('Offer a call on Thursdays.'),
  ]);
  expect(await app.api(briefAction, { action: 'draft', items: ann })).toMatchObject({ drafts: [{ id }] });
  expect([await draftIds(app), ai.asked.length]).toEqual([[id], 1]);

  await app.store.patch('email_send', id, { html: '<p>Hello <b>Ann</b></p><p>Thursday?</p>' });
  expect(await app.api(readBriefDraft, { id })).toMatchObject({
    draft: { bodyText: 'Hello Ann\n\nThursday?', extracted: true, name: 'Ann Lee' },
  });
  await app.api(saveBriefDraft, { id, subject: 'Sensors' });
  expect(app.store.get('email_send', id)).toMatchObject({ subject: 'Sensors', html: expect.stringContaining('<b>Ann</b>') });
  // Another window has changed its subject since this one opened it.
  const before = { subject: 'The sensors', body: 'Hello Ann\n\nThursday?' };
  const unread = await app.api(saveBriefDraft, { id, subject: 'The sensors', body: 'Friday?', before });
  expect(unread).toMatchObject({ ok: false, now: 'Sensors' });
  await app.api(saveBriefDraft, { id, subject: 'Sensors', body: 'Thursday at ten?', before: { ...before, subject: 'Sensors' } });
  expect(await Promise.all([app.api(sendDraft, { id }), app.api(sendDraft, { id })])).toMatchObject([{ ok: true }, { ok: false }]);
  expect(await app.api(sendDraft, { id })).toMatchObject({ already: true });
  expect(smtp.deliveries.map(({ source }) => [source.includes('Thursday at ten?'), source.includes('Hello')])).toEqual([[true, false]]);
  expect(await draftIds(app)).toEqual([]);

  // The app stopped as both were leaving; the mail of one is on file.
  for (const [draft, subject] of [
    ['went', 'Sensors'],
    ['open', 'Prices'],
  ] as const)
    await app.store.put('email_send', { id: draft, subject, to: 'ann@harlow.example', status: 'queued' });
  const sent = { status: 'sent', sentAt: '2100-01-01', email: 'ann@harlow.example' };
  await app.store.put('email_send', { id: 'mail', subject: 'Sensors', ...sent });
  await app.store.put('email_send', { id: 'others', subject: 'Prices', ...sent, email: 'bo@harlow.example' });
  await settleLeaving(app, '2099-01-01');
  expect([await draftIds(app), app.store.get('email_send', 'went')?.status]).toEqual([['open'], 'superseded']);
  // The first press tells that it may have gone, the second sends it.
  expect([await app.api(sendDraft, { id: 'open' }), await app.api(sendDraft, { id: 'open' })]).toMatchObject([
    { ok: false, error: expect.stringContaining('may have gone') },
    { ok: true },
  ]);
  for (const text of [{ body: 'See you on [Date].' }, { html: '<p>See you on <b>[Date]</b>.</p>' }]) {
    await app.store.put('email_send', { id: 'blank', ...text, to: 'ann@harlow.example', status: 'generated' });
    expect(await app.api(sendDraft, { id: 'blank' })).toMatchObject({ ok: false, error: expect.stringContaining('[Date]') });
  }
});

test('who asks for the same draft while it is being written gets that one', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, 'Subject: Hello\n\nHello');
  await app.store.put('email', { id: 'asked', from: 'ann@harlow.example', addr: 'ann@harlow.example', subject: 'Prices', dir: 'in' });
  const both = <Answer>(press: () => Promise<Answer>): Promise<Answer[]> => Promise.all([press(), press()]);
  const followUps = await both(() => app.api(briefAction, { action: 'draft', items: ann }));
  const answers = await both(() => app.api(draftReply, { action: 'draft', id: 'asked' }));
  expect([...followUps, ...answers].every(({ ok }) => ok)).toBe(true);
  expect([(await app.store.find('email_send', { status: 'generated' })).length, ai.asked.length]).toEqual([2, 2]);
  expect(answers[0]).toEqual(answers[1]);
});

test('people who share an address get a draft each, and none that answers a settled mail', async () => {
  const app = await startApp();
  await scriptAi(app, 'Subject: Hello\n\nHello');
  await app.store.put('contact', { id: 'ole', firstName: 'Ole', lastName: 'Lee', email: 'ann@harlow.example' });
  await app.store.put('email', { id: 'asked', from: 'ann@harlow.example', replied: true } as object as { id: string });
  const answer = { to: 'ann@harlow.example', contactId: 'ann', contactEmail: 'ann@harlow.example', status: 'generated' };
  await app.store.put('email_send', { id: 'late', ...answer, inReplyToEmailId: 'asked' });
  const written = await app.api(briefAction, { action: 'draft', items: [...ann, { type: 'contact', id: 'ole' }, ...ann] });
  const ids = written.ok ? written.drafts?.map(({ id }) => id) : [];
  expect([new Set(ids).size, ids?.includes('late'), ids?.[0] === ids?.[2]]).toEqual([2, false, true]);
});

test('a lead has one draft however their address is written, and it goes along to their new address and their contact', async () => {
  const app = await startApp();
  await scriptAi(app, 'Subject: One\n\nHello');
  await app.store.put('lead', { id: 'bo', name: 'Bo Lund', email: 'Bo.Lund@Harlow.example' });
  const press = async (): Promise<string> => {
    const written = await app.api(briefAction, { action: 'draft', items: [{ type: 'lead', id: 'bo' }] });
    return (written.ok && written.drafts?.[0]?.id) || '';
  };
  const id = await press();
  expect([id !== '', await press()]).toEqual([true, id]);
  await app.store.patch('lead', 'bo', { email: 'Bo@Lund.example' });
  await expect.poll(() => app.store.get('email_send', id)?.to).toBe('bo@lund.example');
  const converted = await app.api(convertLead, { leadId: 'bo' });
  const contactId = converted.ok ? converted.contactId : '';
  expect(app.store.get('email_send', id)).toMatchObject({ contactId });
  const dueAt = new Date(Date.now() + 3_600_000).toISOString();
  expect(await app.api(scheduleDraft, { id, dueAt, subject: 'One' })).toEqual({ ok: true });
});

test('what was drafted for a person goes with them when they are deleted', async () => {
  const app = await startApp();
  await scriptAi(app, 'Subject: One\n\nHello');
  await app.api(briefAction, { action: 'draft', items: ann });
  expect(await draftIds(app)).toHaveLength(1);
  await app.api(deleteRecord, { entityType: 'contact', entityId: 'ann' });
  expect(await draftIds(app)).toEqual([]);
});

test('a follow-up that waits goes to the person’s new address, and an answer where it was asked', async () => {
  const app = await startApp();
  const draft = { contactId: 'ann', to: 'Ann <Ann@harlow.example>, bo@harlow.example', subject: 'Hi', body: 'Hello', status: 'generated' };
  await app.store.put('email_send', { id: 'first', ...draft });
  await app.store.put('email_send', { id: 'answer', ...draft, inReplyTo: '<question@x>' });
  await app.store.put('email_send', { id: 'own', ...draft, kind: 'user_draft' });
  await app.store.patch('contact', 'ann', { email: 'ann@marsvik.example' });
  const to = (id: string): unknown => app.store.get('email_send', id)?.to;
  await expect.poll(() => to('first')).toBe('ann@marsvik.example, bo@harlow.example');
  expect([to('answer'), to('own')]).toEqual([draft.to, draft.to]);
});

test('what the user put into a draft in the composer is sent from there alone', async () => {
  const app = await startApp();
  const smtp = await withMailbox(app);
  const answer = { to: 'ann@harlow.example', subject: 'Re: Prices', body: 'They are attached.', kind: 'user_draft', status: 'pending' };
  await app.store.put('email_send', {
    id: 'd',
    ...answer,
    attachments: [{ name: 'prices.pdf', mime: 'application/pdf', size: 3, b64: 'YWJj' }],
  });
  expect(await app.api(readBriefDraft, { id: 'd' })).toMatchObject({ draft: { inComposer: true } });
  expect(await app.api(sendDraft, { id: 'd' })).toMatchObject({ ok: false, error: expect.stringContaining('composer') });
  expect(smtp.deliveries).toEqual([]);
});

test('a draft to a lead who opted out goes nowhere', async () => {
  const app = await startApp();
  const smtp = await withMailbox(app);
  await app.store.put('lead', { id: 'bo', name: 'Bo Lund', email: 'bo@harlow.example', unsubscribed: true } as object as { id: string });
  await app.store.put('email_send', { id: 'd', to: 'Bo Lund <bo@harlow.example>', subject: 'Hi', body: 'Hello', status: 'generated' });
  expect(await app.api(sendDraft, { id: 'd' })).toMatchObject({ ok: false, error: expect.stringContaining('Bo Lund') });
  expect(smtp.deliveries).toEqual([]);
});

test('what an assistant styled is signed once it is known which mailbox it leaves from', async () => {
  const app = await startApp();
  const smtp = await withMailbox(app);
  await app.saveConfig({ signature: 'Head of Sales', extraInboxes: [{ email: 'elin@gmail.com', appPassword: 'right' }] });
  const styled = { to: 'ann@harlow.example', html: '<body><p>Hello</p></body>', unsigned: true, status: 'generated' };
  for (const [id, accountEmail] of [
    ['work', 'elin@quill.example'],
    ['private', 'elin@gmail.com'],
  ] as const) {
    await app.store.put('email_send', { id, subject: id, accountEmail, ...styled });
    expect(await app.api(sendDraft, { id })).toMatchObject({ ok: true });
  }
  const left = smtp.deliveries.map(({ from, source }) => [from, /Head of Sales.*<\/body>/s.test(source.toString())]);
  expect(left).toEqual([
    ['elin@quill.example', true],
    ['elin@gmail.com', false],
  ]);
});

test('a draft is written anew, and waits for its time', async () => {
  const app = await startApp();
  const [ai, smtp] = [await scriptAi(app, 'Subject: One\n\nFirst take'), await withMailbox(app)];
  const written = await app.api(briefAction, { action: 'draft', items: ann });
  const id = (written.ok && written.drafts?.[0]?.id) || '';
  expect(await app.api(regenerateDraft, { id, note: 'Shorter', variants: 3 })).toMatchObject({
    variants: [{ body: 'First take' }, {}, {}],
  });
  expect(await app.api(regenerateDraft, { id, note: 'Shorter' })).toMatchObject({ draft: { subject: 'One', body: 'First take' } });
  expect(ai.asked.at(-1)?.prompt).toContain('Shorter');

  const dueAt = new Date(Date.now() + 3_600_000).toISOString();
  expect(await app.api(scheduleDraft, { id, dueAt: '2020-01-01T00:00:00Z', subject: 'One' })).toMatchObject({ ok: false });
  // It would go to the address on file in place of this one.
  await app.store.put('email_send', { id: 'home', to: 'ann@home.example', contactId: 'ann', subject: 'Hi', status: 'generated' });
  expect(await app.api(scheduleDraft, { id: 'home', dueAt, subject: 'Hi' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('ann@home.example'),
  });
  await app.store.remove('email_send', 'home');
  const open = { ok: false, error: expect.stringContaining('[Date]') };
  expect(await app.api(scheduleDraft, { id, dueAt, subject: 'Later', body: 'See you on [Date].' })).toMatchObject(open);
  expect(await app.api(scheduleDraft, { id, dueAt, subject: 'Later', body: 'See\nyou' })).toEqual({ ok: true });
  expect([await draftIds(app), await app.api(sendDraft, { id })]).toMatchObject([[], { ok: false }]);
  const [row] = await app.store.find('scheduled_email', { contactId: 'ann' });
  await app.store.patch('scheduled_email', row!.id, { dueAt: new Date().toISOString() });
  await app.use(queueWorker).processScheduledEmails();
  expect(smtp.deliveries.map(({ source }) => /^Subject: Later/m.test(String(source)))).toEqual([true]);
});

test('an answer that is written anew stays in its conversation, knows its question and starts from the text in the window', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, 'Subject: Our prices\n\nTen cost 12,000.');
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', companyUrl: 'marsvik.example' });
  const from = { from: 'jonas@marsvik.example', fromName: 'Jonas', addr: 'jonas@marsvik.example', dir: 'in' } as const;
  await app.store.put('email', { id: 'asked', ...from, subject: 'Cold rooms', body: 'What do ten cost?', date: new Date().toISOString() });
  // Jonas is on no record.
  const drafted = await app.api(draftReply, { action: 'draft', id: 'asked' });
  const id = (drafted.ok && drafted.draftId) || '';
  const again = { id, note: 'Shorter', subject: 'Re: Cold rooms', body: 'They come with a door.' };
  const subject = 'Re: Cold rooms';
  expect(await app.api(regenerateDraft, again)).toMatchObject({ draft: { subject, body: 'Ten cost 12,000.' } });
  expect(['What do ten cost?', 'They come with a door.'].map((words) => ai.asked.at(-1)?.prompt.includes(words))).toEqual([true, true]);
  expect(await app.api(regenerateDraft, { id, note: '', variants: 2 })).toMatchObject({ variants: [{ subject }, { subject }] });
});

test('where the AI writes no subject, a draft has one all the same, and keeps it', async () => {
  const app = await startApp();
  await scriptAi(app, 'Hello Ann, shall we talk?');
  const written = await app.api(briefAction, { action: 'draft', items: ann });
  expect(written).toMatchObject({ drafts: [{ subject: 'Following up' }] });
  const id = (written.ok && written.drafts?.[0]?.id) || '';
  expect(await app.api(regenerateDraft, { id, note: '', subject: 'Sensors' })).toMatchObject({ draft: { subject: 'Sensors' } });
});

test('a draft to somebody whom a sequence writes to by now is listed nowhere, unless the user asked for it', async () => {
  const app = await startApp();
  const draft = { to: 'Ann Lee <ann@harlow.example>', status: 'generated', subject: 'Hi' };
  await app.store.put('email_send', { id: 'd1', ...draft });
  await app.store.put('email_send', { id: 'own', ...draft, kind: 'user_draft' });
  const listed = async (): Promise<unknown> => {
    const all = await app.api(autoDrafts, {});
    return [await draftIds(app), all.ok && all.drafts.map(({ id }) => id).toSorted()];
  };
  expect(await listed()).toEqual([['d1'], ['d1', 'own']]);
  await app.store.patch('contact', 'ann', { currentSequence: 'seq-1' });
  expect(await listed()).toEqual([[], ['own']]);
  await app.store.patch('contact', 'ann', { currentSequence: '', status: 'inactive' });
  expect(await listed()).toEqual([[], ['own']]);
  await app.store.put('email_send', { id: 'asked', ...draft, status: 'draft', kind: 'auto_draft', source: 'chat' });
  expect(await listed()).toEqual([['asked'], ['asked', 'own']]);
  const keys = staleDraftKeys([
    { id: 'a', email: ' Dead@X.example ', status: 'UNDELIVERABLE' },
    { id: 'b', sequence: '' },
  ]);
  expect([{ contactId: 'a' }, { to: 'dead@x.example' }, { contactId: 'b' }].map((row) => isStaleDraft({ id: '', ...row }, keys))).toEqual([
    true,
    true,
    false,
  ]);
});

test('overnight, hot people get a draft once a day, unless that is off', async () => {
  const app = await startApp();
  await scriptAi(app, 'Subject: One\n\nGood morning');
  await app.saveConfig({ briefAutoDraft: false, briefTime: '00:00' });
  await draftOvernight(app);
  expect(await draftIds(app)).toEqual([]);
  await app.saveConfig({ briefAutoDraft: true });
  await app.config.setPassphrase('a long walk home');
  app.config.lock();
  await draftOvernight(app);
  await app.config.unlock('a long walk home');
  await draftOvernight(app);
  const [id = ''] = await draftIds(app);
  await app.store.patch('email_send', id, { status: 'discarded' });
  await draftOvernight(app);
  expect([id !== '', await draftIds(app)]).toEqual([true, []]);
});

test('whoever was written to since they became hot, or whose draft was dismissed, gets none the next night', async () => {
  const app = await startApp();
  await scriptAi(app, 'Subject: One\n\nGood morning');
  await app.saveConfig({ briefTime: '00:00' });
  const ago = (hours: number): string => new Date(Date.now() - hours * 3_600_000).toISOString();
  const nextNight = async (): Promise<string[]> => {
    await app.store.put('brief_mark', { id: 'overnight', day: '2020-01-01' });
    await draftOvernight(app);
    return draftIds(app);
  };
  await app.store.patch('contact', 'ann', { hotAt: ago(30) });
  const [id = ''] = await nextNight();
  await app.store.patch('email_send', id, { status: 'discarded' });
  expect([id !== '', await nextNight()]).toEqual([true, []]);
  await app.store.patch('contact', 'ann', { hotAt: ago(-1) });
  const [again = ''] = await nextNight();
  expect(again).not.toBe('');
  await app.store.patch('email_send', again, { status: 'sent', sentAt: ago(-2) });
  expect(await nextNight()).toEqual([]);
});

test('a computer that was offline at the hour of the drafts writes them later that day', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, fails.down);
  await app.saveConfig({ briefTime: '00:00' });
  await draftOvernight(app);
  ai.say('Subject: One\n\nGood morning');
  await draftOvernight(app);
  expect(await draftIds(app)).toEqual([]);
  await app.store.patch('brief_mark', 'overnight', { at: new Date(Date.now() - 3_700_000).toISOString() });
  await draftOvernight(app);
  expect(await draftIds(app)).toHaveLength(1);
});

test('a question waits until the user writes, whatever goes out by itself', async () => {
  const app = await startApp();
  const at = (hours: number): string => new Date(Date.now() - hours * 3_600_000).toISOString();
  await app.store.put('email', {
    id: 'asked',
    dir: 'in',
    subject: 'Sensors',
    from: 'ann@harlow.example',
    addr: 'ann@harlow.example',
    date: at(5),
  });
  const to = { to: 'ann@harlow.example', contactEmail: 'ann@harlow.example', status: 'sent' };
  await app.store.put('email_send', { id: 'step', ...to, sequenceId: 'intro', sentAt: at(4) });
  await app.store.put('email_send', { id: 'notice', ...to, isNotice: true, sentAt: at(3) });
  expect(await app.api(replyTriage, {})).toMatchObject({ items: [{ id: 'asked' }] });
  expect(await app.api(draftReply, { action: 'draft', id: 'asked' })).toMatchObject({ ok: false, error: 'No AI provider configured' });
  expect(app.lines.filter((line) => line.includes(draftReply.path))).toEqual([]);
  await app.store.put('email_send', { id: 'own', ...to, sentAt: at(2) });
  await app.store.put('email_send', { id: 'step 2', ...to, sequenceId: 'intro', sentAt: at(1) });
  expect(await app.api(replyTriage, {})).toMatchObject({ items: [] });

  // An answer goes where the mail asks for it, which may be another address than its sender's.
  const elsewhere = { dir: 'in', subject: 'Sizes', messageId: '<q2@harlow.example>', replyTo: 'office@harlow.example' } as const;
  await app.store.put('email', { id: 'via', ...elsewhere, from: 'ann@harlow.example', addr: 'ann@harlow.example', date: at(0.5) });
  expect(await app.api(replyTriage, {})).toMatchObject({ items: [{ id: 'via' }] });
  const answer = { to: 'office@harlow.example', status: 'sent', inReplyTo: '<q2@harlow.example>', sentAt: at(0.1) } as const;
  await app.store.put('email_send', { id: 'answer', ...answer });
  expect(await app.api(replyTriage, {})).toMatchObject({ items: [] });
});

test('who writes three times in one conversation waits once, and no more once the last of it is dealt with', async () => {
  const app = await startApp();
  const receive = (id: string, hoursAgo: number, more: object): Promise<unknown> => {
    const date = new Date(Date.now() - hoursAgo * 3_600_000).toISOString();
    const from = { from: 'ann@harlow.example', addr: 'ann@harlow.example', dir: 'in', messageId: `<${id}>`, date } as const;
    return app.store.put('email', { id, ...from, ...more });
  };
  const offer = { subject: 'Re: Sensors', inReplyTo: '<news@quill.example>', references: '<news@quill.example>' };
  await receive('asks', 9, { ...offer, body: 'Please send an offer for twenty.' });
  await receive('sizes', 8, { subject: 'Sizes', body: 'Which sizes do you have?' });
  await receive('reminds', 7, { ...offer, body: 'We still wait for your offer.' });
  expect(await app.api(replyTriage, {})).toMatchObject({ total: 2, items: [{ id: 'reminds' }, { id: 'sizes' }] });
  await app.api(settleReplies, { ids: ['reminds'], action: 'done' });
  expect(await app.api(replyTriage, {})).toMatchObject({ items: [{ id: 'sizes' }] });
});

test('without a mailbox that can send, a draft is handed over in the thread that it answers', async () => {
  const app = await startApp();
  const answer = { to: 'ann@harlow.example', contactId: 'ann', subject: 'Re: Ice', body: 'Yes', inReplyTo: '<q@harlow.example>' };
  await app.store.put('email_send', { id: 'answer', ...answer, status: 'generated' });
  const file = { eml: true, name: 'Ann Lee', answers: { messageId: '<q@harlow.example>' } };
  expect(await app.api(sendDraft, { id: 'answer' })).toMatchObject(file);
});

test('the first mail of a company on file waits, though its writer is on no record, until a mail to several reaches them', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', companyUrl: 'marsvik.example' });
  const at = (hours: number): string => new Date(Date.now() - hours * 3_600_000).toISOString();
  const mail = { subject: 'Cold rooms', body: 'What do ten cost?', dir: 'in', date: at(5) } as const;
  await app.store.put('email', { id: 'first', ...mail, from: 'jonas@marsvik.example', fromName: 'Jonas', addr: 'jonas@marsvik.example' });
  await app.store.put('email', { id: 'stranger', ...mail, from: 'x@y.example', addr: 'x@y.example' });
  await app.store.put('email', {
    id: 'shipped',
    ...mail,
    from: 'shop@marsvik.example',
    addr: 'shop@marsvik.example',
    mailClass: 'notification',
  });
  const waiting = { kind: 'reply', title: 'Jonas is waiting for a reply: Cold rooms' };
  expect(await app.api(replyTriage, {})).toMatchObject({ items: [{ id: 'first', company: 'Marsvik' }] });
  expect(await app.api(needsOf, { type: 'company', id: 'sea' })).toMatchObject({ items: [waiting] });
  const ai = await scriptAi(app, 'Subject: One\n\nTen cost 12,000.');
  const drafted = await app.api(draftReply, { action: 'draft', id: 'first' });
  const draft = drafted.ok && app.store.get('email_send', drafted.draftId);
  expect(draft).toMatchObject({ to: 'jonas@marsvik.example', companyId: 'sea', contactId: '' });
  const to = ['ingrid@marsvik.example', 'jonas@marsvik.example'];
  await app.store.put('email_send', { id: 'both', to, status: 'sent', sentAt: at(1) });
  expect(await app.api(replyTriage, {})).toMatchObject({ items: [] });

  await app.saveConfig({ followupGuidance: 'Offer a call on Thursdays.' });
  await app.store.put('partner', { id: 'fitter', name: 'Fitter', url: 'fitter.example' });
  await app.store.put('email', { id: 'partner', ...mail, from: 'jo@fitter.example', addr: 'jo@fitter.example' });
  expect(await app.api(draftReply, { action: 'draft', id: 'partner' })).toMatchObject({ ok: true });
  expect(ai.asked.at(-1)?.all).toContain('Offer a call on Thursdays.');
});

test('nothing waits that a colleague answered with a copy to the user, nor what colleagues and programs write', async () => {
  const app = await startApp();
  const receive = async (id: string, from: string, to: string, hoursAgo: number, more: object = {}): Promise<void> => {
    const date = new Date(Date.now() - hoursAgo * 3_600_000).toISOString();
    const mail = { id, dir: 'in', from, addr: from, to, subject: 'Re: Sensors', body: 'Ten, please', date, messageId: `<${id}>` } as const;
    await app.store.put('email', { ...mail, ...more });
  };
  const [ann, tom, elin] = ['ann@harlow.example', 'tom@quill.example', 'elin@quill.example'];
  const answering = (id: string): object => ({ inReplyTo: `<${id}>`, references: `<${id}>` });
  await receive('answered', ann, elin, 9);
  await receive('passed on', ann, elin, 8);
  await receive('to ann', tom, ann, 7, { cc: elin, ...answering('answered') });
  await receive('to elin', tom, elin, 6, answering('passed on'));
  // Both were asked, and Tom answered from his own computer.
  await receive('both', ann, `${tom}, ${elin}`, 5.5);
  const told = { syncedFromInstall: 'inst_tom', status: 'sent', sentAt: new Date().toISOString(), fromAddr: tom, to: ann, email: ann };
  await app.store.put('email_send', { id: 'told', ...told, subject: 'Re: Sensors', ...answering('both') });
  await receive('ticket', ann, elin, 5, { mailClass: 'notification', body: 'We have received your request.' });
  await receive('away', ann, elin, 4, { mailClass: 'notification', subject: 'Automatic reply: Sensors' });
  expect(await app.api(replyTriage, {})).toMatchObject({ items: [{ id: 'away', category: 'ooo' }, { id: 'passed on' }] });
  // Who writes again is back, and their absence no news.
  await receive('forwarded', ann, elin, 3, {
    subject: 'FW: Sizes',
    body: '---------- Forwarded message ---------\nFrom: Bo <bo@x.example>\nDate: Mon\nSubject: Sizes\nTo: Ann\n\nWhich size?',
  });
  expect(await app.api(replyTriage, {})).toMatchObject({
    items: [{ id: 'forwarded', snippet: 'Which size?' }, { id: 'passed on' }],
  });
});

test('replies wait at work also for who has a private mailbox alone, and for nobody else there', async () => {
  const app = await startApp();
  await app.saveConfig({ gmailEmail: 'me@gmail.com' });
  const from = { from: 'ann@harlow.example', addr: 'ann@harlow.example', dir: 'in', date: new Date().toISOString() } as const;
  await app.store.put('email', { id: 'own', subject: 'Re: Gates', accountEmail: 'me@gmail.com', ...from });
  expect(await app.api(replyTriage, { mode: 'work' })).toMatchObject({ items: [{ id: 'own' }] });
  await app.saveConfig({ extraInboxes: [{ email: 'me@quill.example' }] });
  expect(await app.api(replyTriage, { mode: 'work' })).toMatchObject({ items: [] });
});

test('a reply leaves the list when it is snoozed, done, filed away, deleted, answered or its sender opted out', async () => {
  const app = await startApp();
  const from = { from: 'Ann Lee <ann@harlow.example>', addr: 'ann@harlow.example', dir: 'in', date: new Date().toISOString() } as const;
  for (const id of ['a', 'b', 'c', 'd', 'e'])
    await app.store.put('email', { id, subject: `Re: Sensor ${id}`, body: 'How much is it?', ...from });
  for (const filed of ['inboxArchived', 'inboxDone'])
    await app.store.put('email', { id: filed, subject: 'Re: Sensors', ...from, [filed]: true });
  await app.store.put('email', { id: 'stranger', subject: 'AW: Hello', ...from, from: 'x@y.example', addr: 'x@y.example' });
  const invited = 'Einladung: Besuch - Mi 6. Jan. 2027 10:00 - 11:00 (MEZ) (elin@quill.example)';
  await app.store.put('email', { id: 'invited', subject: invited, ...from });
  const waiting = async (): Promise<string> => {
    const answer = await app.api(replyTriage, {});
    return answer.ok
      ? answer.items
          .map(({ id }) => id)
          .toSorted()
          .join(' ')
      : answer.error;
  };
  expect(await waiting()).toBe('a b c d e stranger');
  expect(await app.api(snoozeReply, { action: 'snooze', id: 'a', days: 3 })).toMatchObject({ ok: true });
  const gone = Array.from({ length: 1000 }, (_, at) => `gone${at}`);
  expect(await app.api(settleReplies, { ids: ['b', ...gone], action: 'done' })).toEqual({ ok: true, updated: 1, missing: 1000 });
  expect(app.store.get('email', 'b')).toMatchObject({ noreply: true });
  await app.api(markMessage, { id: 'b', flag: 'noreply_off' });
  expect(await waiting()).toBe('b c d e stranger');
  await app.api(settleReply, { action: 'done', id: 'b' });
  await app.api(settleReplies, { ids: ['c'], action: 'delete' });
  await app.store.patch('email', 'd', { replied: true });
  expect([await waiting(), app.store.get('email', 'c')?.inboxHidden]).toEqual(['e stranger', true]);
  await app.store.patch('email', 'a', { snoozedUntil: new Date(Date.now() - 1000).toISOString() });
  expect(await waiting()).toBe('a e stranger');
  expect(await app.api(draftReply, { action: 'draft', id: 'stranger' })).toMatchObject({ ok: false });
  expect(await app.api(optOutSender, { action: 'unsubscribe', id: 'stranger' })).toMatchObject({ ok: false });
  // A slip is taken back: both wait again, and she is what she was.
  await app.store.patch('contact', 'ann', { status: 'replied' });
  await app.api(snoozeReply, { action: 'snooze', id: 'a', days: 3 });
  await app.api(snoozeReply, { action: 'snooze', id: 'a', days: 0 });
  const slip = await app.api(optOutSender, { action: 'unsubscribe', id: 'e' });
  expect(slip).toMatchObject({ optedOut: [{ type: 'contact', id: 'ann', status: 'replied', cancelled: 0 }] });
  await app.api(allowSender, { id: 'e', optedOut: slip.ok ? slip.optedOut : [] });
  expect([await waiting(), hasOptedOut(app.store.get('contact', 'ann')!)]).toEqual(['a e stranger', false]);
  expect(app.store.get('contact', 'ann')?.status).toBe('replied');
  await app.api(snoozeReply, { action: 'snooze', id: 'a', days: 3 });
  await app.api(optOutSender, { action: 'unsubscribe', id: 'e' });
  expect([await waiting(), app.store.get('contact', 'ann')]).toMatchObject(['stranger', { status: 'opt-out', unsubscribed: true }]);

  await app.store.put('lead', { id: 'bo', name: 'Bo Lund', email: 'bo@harlow.example' });
  await app.store.put('email', { id: 'lead', subject: 'Re: Sensors', ...from, from: 'bo@harlow.example', addr: 'bo@harlow.example' });
  await app.api(optOutSender, { action: 'unsubscribe', id: 'lead' });
  const warned = await app.api(enrichPeople, { emails: ['bo@harlow.example'] });
  expect(warned).toMatchObject({ people: { 'bo@harlow.example': { status: 'opt-out' } } });
  await app.api(updateStatus, { email: '', contactId: 'ann', status: '', liftOptOut: true });
  await app.api(snoozeReply, { action: 'snooze', id: 'a', days: 0 });
  expect(await waiting()).toBe('a stranger');
});
