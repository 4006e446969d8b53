import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import {
  autoDrafts,
  draftEmail,
  listFolder,
  mailVariants,
  readDraft,
  readLocalFile,
  recipientValues,
  saveDraft,
} from '../shared/routes.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { startSmtp } from '../../../../services/stand-ins/mail.ts';

let app: TestApp;
beforeEach(async () => {
  app = await startTestApp(features);
});
afterEach(() => app.close());

const plan = { name: 'Plan.pdf', mime: 'application/pdf', size: 700_001, data: Buffer.alloc(700_001, 'Größe').toString('base64') };
const answers = { id: 'm1', mode: 'reply', messageId: '<m1@a.example>' } as const;

test('a draft is read as it was left, and keeps its files through saves that leave them out', async () => {
  const first = {
    id: 'Draft-1',
    to: 'ann@a.example',
    cc: 'bo@a.example',
    bcc: 'cy@a.example',
    body: 'Half',
    answers,
    replyStyle: 'raw',
  } as const;
  await app.store.put('email_send', { id: 'A file', status: 'generated', emlPath: 'out/Ann.eml' });
  await app.api(saveDraft, { ...first, attachments: [plan] });
  await app.api(saveDraft, { id: 'Draft-1', body: 'Half and more' });
  expect(await app.api(readDraft, { id: 'Draft-1' })).toMatchObject({ draft: { ...first, body: 'Half and more', attachments: [plan] } });
  expect(await app.api(autoDrafts, {})).toMatchObject({ drafts: [{ id: 'Draft-1', kind: 'user_draft', status: 'pending' }] });
  await app.api(saveDraft, { id: 'Draft-1', attachments: [] });
  expect(await app.api(readDraft, { id: 'Draft-1' })).toMatchObject({ draft: { attachments: [] } });
});

test('a save never writes over a mail that has gone', async () => {
  await app.store.put('email_send', { id: 'Draft-2', status: 'sent', body: 'As it went' });
  const saved = await app.api(saveDraft, { id: 'Draft-2', body: 'Later' });
  expect(saved).toEqual({ ok: true, id: expect.not.stringMatching(/^Draft-2$/) });
  expect(app.store.get('email_send', 'Draft-2')).toMatchObject({ status: 'sent', body: 'As it went' });
  expect(await app.api(readDraft, { id: 'Draft-2' })).toMatchObject({ ok: false });
});

test('a draft that is written on in two windows becomes two; a save that is sent again stays one', async () => {
  const save = async (body: string, edition: string, after?: string): Promise<unknown[]> => {
    const answer = await app.api(saveDraft, { id: 'Draft-1', body, edition, after });
    return 'id' in answer ? [answer.id === 'Draft-1', answer.isTwin ?? false] : [];
  };
  expect(await save('I bring', 'one.1')).toEqual([true, false]);
  expect(await app.api(readDraft, { id: 'Draft-1' })).toMatchObject({ draft: { edition: 'one.1' } });
  expect(await save('I bring the', 'one.2', 'one.1')).toEqual([true, false]);
  // Its answer was lost on the way.
  expect(await save('I bring the papers', 'one.3', 'one.1')).toEqual([true, false]);
  expect(await save('I bring biscuits', 'two.1', 'one.1')).toEqual([false, true]);
  const drafts = await app.store.find('email_send', { kind: 'user_draft' });
  expect(drafts.map(({ body }) => body).toSorted()).toEqual(['I bring biscuits', 'I bring the papers']);
});

test('a draft that is open in two windows goes from one of them', async () => {
  const smtp = await startSmtp();
  onTestFinished(() => smtp.close());
  await app.saveConfig(smtp.settings);
  await app.api(saveDraft, { id: 'Draft-3', to: 'ann@a.example', subject: 'Prices', body: 'As agreed' });
  const send = () =>
    app.api(sendEmail, { purpose: 'personal', to: 'ann@a.example', subject: 'Prices', text: 'As agreed', draftId: 'Draft-3' });
  const answers = [...(await Promise.all([send(), send()])), await send()];
  expect(answers.map(({ ok }) => ok)).toEqual([true, false, false]);
  expect(answers.at(-1)).toMatchObject({ draftGone: true });
  expect(smtp.deliveries).toHaveLength(1);

  // The other window wrote on meanwhile, which saved the mail anew.
  const saved = await app.api(saveDraft, { id: 'Draft-3', isStored: true, to: 'ann@a.example', subject: 'Prices', body: 'As agreed. Ann' });
  const draftId = saved.ok ? saved.id : '';
  const again = () => app.api(sendEmail, { purpose: 'personal', to: 'ann@a.example', subject: 'Prices', text: 'As agreed. Ann', draftId });
  expect(await again()).toMatchObject({ ok: false, error: expect.stringContaining('Press Send again') });
  expect([await again(), smtp.deliveries.length]).toMatchObject([{ ok: true }, 2]);
});

test('a draft that another window wrote on since doesn’t go unasked in its older words, and stays', async () => {
  const smtp = await startSmtp();
  onTestFinished(() => smtp.close());
  await app.saveConfig(smtp.settings);
  const draft = { id: 'Draft-4', to: 'ann@a.example', subject: 'Prices' };
  await app.api(saveDraft, { ...draft, body: 'As agreed', edition: 'one.1' });
  await app.api(saveDraft, { ...draft, body: 'As agreed, less 5%', edition: 'two.1', after: 'one.1' });
  const send = (draftId: string, writer: string, edition: string) =>
    app.api(sendEmail, { purpose: 'personal', to: draft.to, text: 'As agreed', draftId, draftSeen: { writer, edition } });
  expect(await send('Draft-4', 'one', 'one.1')).toMatchObject({
    ok: false,
    draftGone: true,
    error: expect.stringContaining('under Drafts'),
  });
  expect(await send('', 'one', 'one.1')).toMatchObject({ ok: true });
  expect(app.store.get('email_send', 'Draft-4')).toMatchObject({ body: 'As agreed, less 5%' });
  // The answer to its last save was lost on the way.
  expect(await send('Draft-4', 'two', 'one.1')).toMatchObject({ ok: true });
});

test('the folder browser shows the user’s own files, and nothing hidden or outside', async () => {
  const home = mkdtempSync(join(tmpdir(), 'zovira-home-'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('USERPROFILE', home);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  for (const folder of ['Offers', '.keys']) mkdirSync(join(home, folder));
  writeFileSync(join(home, 'Offers/a (1).pdf'), 'offer');
  writeFileSync(join(home, '.keys/id'), 'secret');
  symlinkSync(app.dataDir, join(home, 'Offers/data'));
  expect(await app.api(listFolder, { path: '' })).toMatchObject({ dirs: ['Offers'], files: [] });
  expect(await app.api(readLocalFile, { path: join(home, 'Offers/a (1).pdf') })).toMatchObject({
    mime: 'application/pdf',
    data: btoa('offer'),
  });
  for (const path of ['.keys/id', 'Offers/../.keys/id', 'Offers/data/secret.key', join(app.dataDir, 'secret.key'), 'Offers'])
    expect(await app.api(readLocalFile, { path }), path).toMatchObject({ ok: false });
});

test('half a mail or a refusal is no mail, so none waits among the drafts', async () => {
  const to = 'ann@harlow.example';
  const half = { text: 'Subject: The price\n\nHi Ann, it is', cut: true };
  const model = await scriptAi(app, half, 'Subject: The price\n\nHi Ann, it is 40.');
  expect(await app.api(mailVariants, { to })).toMatchObject({ ok: true, variants: [{ body: 'Hi Ann, it is 40.' }] });
  model.say(half, half);
  expect(await app.api(mailVariants, { to })).toEqual({ ok: false, error: 'The AI broke off before the mail was complete. Try again.' });
  for (const refusal of [
    'Sorry, as a language model I cannot write this.',
    'Subject: Re: Price\n\nI’m sorry, but I can’t help with that.',
  ]) {
    model.say(refusal);
    expect(await app.api(mailVariants, { to }), refusal).toMatchObject({ ok: false, error: expect.stringContaining('wrote nothing') });
  }
  for (const body of ['Hi Ann,\n\nI am sorry that I cannot come on Friday.', 'Hi Ann,\n\nAs an AI company you know what chips cost.']) {
    model.say(body);
    expect(await app.api(mailVariants, { to }), body).toMatchObject({ variants: [{ body }] });
  }
});

test('the AI writes from the dated conversation, without unsent drafts; the recipient’s values come from their record', async () => {
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyUrl: 'harlow.example' });
  await app.store.put('contact', { id: 'p1', firstName: 'Ann', lastName: 'Lee', email: 'Ann@harlow.example', companyId: 'c1' });
  await app.store.put('email', {
    id: 'm1',
    dir: 'in',
    addr: 'ann@harlow.example',
    from: 'Ann Lee <ann@harlow.example>',
    date: new Date('2026-03-01T10:00').toISOString(),
    body: 'What does it cost?\n\nAnn Lee\nHead of Sales',
  });
  await app.store.put('email_send', { id: 'd1', status: 'pending', contactEmail: 'ann@harlow.example', body: 'Never sent' });
  const to = 'stranger@x.example, Ann <ann@harlow.example>';
  expect(await app.api(recipientValues, { to })).toMatchObject({ firstName: 'Ann', company: 'Harlow' });
  await app.store.put('lead', { id: 'l1', name: 'Dr. Bo Lind', email: 'bo@new.example', company: 'New Ltd' });
  const [firstName, lastName] = ['Bo', 'Lind'];
  expect(await app.api(recipientValues, { to: 'bo@new.example' })).toMatchObject({ firstName, lastName, company: 'New Ltd' });
  expect(await app.api(mailVariants, { to })).toMatchObject({ ok: false });

  const model = await scriptAi(app, '**Subject:** The price\n\nHi Ann,\n\nIt is **40**.', 'No subject here');
  expect(await app.api(mailVariants, { to })).toEqual({ ok: true, variants: [{ subject: 'The price', body: 'Hi Ann,\n\nIt is 40.' }] });
  expect(model.asked[0]?.prompt).toMatch(/\[2026-03-01\] THEM.*What does it cost\?$/m);
  expect(model.asked[0]?.prompt).not.toContain('Never sent');
  expect(await app.api(draftEmail, { entityType: 'company', entityId: 'c1', intent: 'a visit' })).toMatchObject({
    ok: true,
    subject: '',
    body: 'No subject here',
  });
  expect(model.asked[1]?.prompt).toMatch(/a visit[^]*Harlow/);
  const three = await app.api(mailVariants, { to, count: 3 });
  expect(three.ok && three.variants.map(({ label }) => label)).toEqual(['Short and direct', 'Warm and personal', 'A new angle']);
});
