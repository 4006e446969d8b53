import { expect, onTestFinished, test, vi } from 'vitest';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { editNote, evaluateMeeting } from '#book/notes/shared/note-routes.ts';
import { features } from '#features.server.ts';
import { messages, type Messages } from '#outreach/texts/server/door.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { accountBrief, briefStatus, pruneBrief, refreshBrief, type AccountBrief } from '../../shared/account-brief.ts';
import { accountBriefs } from '../door.ts';
import { _commFold } from './comm-fold.ts';
import { docFold } from './doc-fold.ts';

const companyId = 'c1';
const about = { companyId, entityType: 'company', entityId: companyId };
const ago = (days: number): string => new Date(Date.now() - days * 86_400_000).toISOString();

async function startApp(...more: ServerFeature[]): Promise<TestApp> {
  const app = await startTestApp([...features, ...more]);
  onTestFinished(() => app.close());
  await app.saveConfig({ userName: 'Elin Hale', userEmail: 'elin@quill.example', orgName: 'Quillstone' });
  await app.store.put('company', { id: companyId, companyName: 'Marsvik Seafood', companyUrl: 'marsvik.example' });
  await app.store.put('contact', { id: 'p1', firstName: 'Dana', email: 'dana@gmail.com', companyId });
  await app.store.put('note', { id: 'n1', text: 'They want no loss in the cold room this summer.', date: ago(3), ...about });
  return app;
}
async function briefOf(app: TestApp): Promise<AccountBrief> {
  const answer = await app.api(accountBrief, { companyId });
  return (answer.ok && answer.brief) || { id: 'none' };
}
const fact = (list: string, text: string, more: object = {}): object => ({ list, text, from: [1], ...more });
const said = (facts: object[], more: object = {}): { json: object } => ({ json: { summary: 'They sell fish.', facts, ...more } });

async function rebuilt(app: TestApp): Promise<unknown> {
  expect(await app.api(refreshBrief, { companyId, full: true })).toMatchObject({ started: true });
  return vi.waitFor(async () => {
    const answer = await app.api(briefStatus, { companyId });
    expect(answer).toMatchObject({ job: { running: false } });
    return answer.ok && answer.job;
  });
}

test('an update reads only what is new, and tells where each fact came from', async () => {
  const app = await startApp();
  expect(await app.api(refreshBrief, { companyId })).toMatchObject({ ok: false, error: expect.stringContaining('AI') });
  const ai = await scriptAi(
    app,
    said([fact('priorities', 'Cold chain: no loss in summer')], {
      people: [
        { name: 'Dana', title: 'Buyer' },
        { name: 'Elin Hale', title: 'Sales' },
      ],
    }),
  );
  expect(await app.api(refreshBrief, { companyId })).toMatchObject({ folded: 1, remaining: 0 });
  expect(await briefOf(app)).toMatchObject({
    id: 'brief_c1',
    companyId,
    summary: 'They sell fish.',
    priorities: ['Cold chain: no loss in summer [note]'],
    people: [{ name: 'Dana', title: 'Buyer' }],
    meta: { 'cold chain no loss in summer': { src: [{ k: 'note' }], at: localDay(new Date(ago(3))) } },
    lastMode: 'update',
  });
  expect(await app.api(refreshBrief, { companyId })).toMatchObject({ folded: 0 });
  expect(ai.asked).toHaveLength(1);

  const mail = { from: 'Dana <dana@gmail.com>', addr: 'dana@gmail.com', contactId: 'p1', dir: 'in', date: ago(0) } as const;
  await app.store.put('email', { id: 'm1', subject: 'The second site', body: 'We open it in May.', ...mail });
  await app.store.put('email', { id: 'm2', subject: 'Weekly news', body: 'Read on', listUnsub: '<x>', ...mail });
  ai.say(said([fact('Signals', '**A second site:** opens in May', { from: ['[1]'] })], { people: [{ name: 'Dana', title: '' }] }));
  expect(await app.api(refreshBrief, { companyId })).toMatchObject({ folded: 1 });
  expect([ai.asked[1]?.prompt.includes('We open it in May'), ai.asked[1]?.prompt.includes('summer this')]).toEqual([true, false]);
  expect(await briefOf(app)).toMatchObject({ signals: ['A second site: opens in May [email]'], people: [{ title: 'Buyer' }] });
  expect((await briefOf(app)).lastFullAt).toBeUndefined();
});

test('the brief of a deal follows the deal', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, said([]));
  const update = (): unknown => app.api(refreshBrief, { companyId: 'd1', entityType: 'opportunity' });
  await app.store.put('opportunity', { id: 'd1', name: 'Docks', companyId, stage: 'Proposal' });
  expect([await update(), await update()]).toMatchObject([{ folded: 1 }, { folded: 0 }]);
  await app.store.patch('opportunity', 'd1', { stage: 'Negotiation' });
  expect(await update()).toMatchObject({ folded: 1 });
  expect(ai.asked[1]?.prompt).toContain('Stage: Negotiation');
});

test('somebody who is named once with a title and once without is one person of the brief', async () => {
  const app = await startApp();
  const named = (name: string, title: string): { json: object } => said([], { people: [{ name, title }] });
  await scriptAi(app, named('Jörg Müller', 'Buyer'), named('Dr. Jörg Müller', ''));
  await app.api(refreshBrief, { companyId });
  await app.store.put('note', { id: 'n2', text: 'He asks for a second offer.', date: ago(0), ...about });
  await app.api(refreshBrief, { companyId });
  expect((await briefOf(app)).people).toEqual([{ name: 'Dr. Jörg Müller', title: 'Buyer' }]);
});

test('neither mail to the private mailbox nor a deal that an AI only proposed is in the brief of an account', async () => {
  const app = await startApp();
  await app.saveConfig({ gmailEmail: 'elin@quill.example', extraInboxes: [{ email: 'elin@gmail.com' }] as never });
  const ai = await scriptAi(app, said([]));
  const mail = { from: 'Dana <dana@gmail.com>', addr: 'dana@gmail.com', contactId: 'p1', dir: 'in', date: ago(0) } as const;
  await app.store.put('email', { id: 'm1', subject: 'The second site', accountEmail: 'elin@quill.example', ...mail });
  await app.store.put('email', { id: 'm2', subject: 'My divorce', accountEmail: 'elin@gmail.com', ...mail });
  await app.store.put('email', { id: 'm3', subject: 'My new flat', accountEmail: 'elin@gmail.com', companyId, ...mail });
  await app.store.put('opportunity', { id: 'd1', name: 'Guessed', companyId, stage: 'Proposal', _pendingConfirm: true } as never);
  await app.api(refreshBrief, { companyId });
  const prompt = ai.asked[0]?.prompt ?? '';
  expect(['The second site', 'My divorce', 'My new flat', 'Guessed'].filter((words) => prompt.includes(words))).toEqual([
    'The second site',
  ]);
});

test('a rebuild that is asked for in two windows at once reads everything once', async () => {
  const texts = Promise.withResolvers<unknown>();
  const _smsThread = vi.fn(() => texts.promise);
  const app = await startApp({ services: [provide(messages, () => ({ _smsThread }) as unknown as Messages)] });
  await app.store.patch('contact', 'p1', { mobile: '(503) 555-0123' });
  const ai = await scriptAi(app, said([]));
  const both = Promise.all([rebuilt(app), rebuilt(app)]);
  await vi.waitFor(() => expect(_smsThread).toHaveBeenCalledTimes(2));
  texts.resolve({ ok: false, reason: 'no-access' });
  await both;
  expect(ai.asked).toHaveLength(1);
});

test('an account that is deleted while the AI reads of it leaves no brief behind', async () => {
  const app = await startApp();
  await scriptAi(app, async () => (await app.store.remove('company', companyId), said([fact('priorities', 'Cold chain')])));
  await rebuilt(app);
  expect(app.store.get('account_brief', 'brief_c1')).toBeNull();
});

test('a fact that was marked obsolete stays away after a rebuild, from whatever source it comes', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, said([fact('priorities', 'Ship to Ilwaco')]));
  await app.api(refreshBrief, { companyId });
  await app.api(pruneBrief, { companyId, fact: 'Ship to Ilwaco [note]' });
  ai.say(said([fact('risks', 'ship to Ilwaco.'), fact('priorities', 'Cold chain')]));
  expect(await rebuilt(app)).toMatchObject({ done: 1, total: 1, remaining: 0 });
  expect(await briefOf(app)).toMatchObject({
    priorities: ['Cold chain [note]'],
    risks: [],
    lastMode: 'full',
    lastFullAt: expect.any(String),
  });
});

test('a won deal is never called at risk, and the model is told when it closed', async () => {
  const app = await startApp();
  await app.store.put('opportunity', {
    id: 'd1',
    name: 'Truck sensors',
    companyId,
    stage: 'Closed Won',
    stageEnteredAt: ago(5),
    amount: '$1,200',
  });
  const summary = 'They sell fish. Truck sensors is delayed, waiting on Dr. Berg. Truck sensors closed won, with a phased start.';
  const ai = await scriptAi(app, said([fact('risks', 'Truck sensors may slip'), fact('risks', 'Budget is tight')], { summary }));
  await app.api(refreshBrief, { companyId });
  expect(ai.asked[0]?.prompt).toContain('- Truck sensors, Closed Won, $1,200 (');
  expect(ai.asked[0]?.prompt).toContain('5 days ago');
  const brief = await briefOf(app);
  expect(brief).toMatchObject({
    summary: 'They sell fish. Truck sensors closed won, with a phased start.',
    risks: ['Budget is tight [note]'],
  });
  expect(brief.timeline).toContainEqual({ date: expect.any(String), what: 'Truck sensors closed won [deal]', deal: 'd1' });
  await app.store.remove('opportunity', 'd1');
  await app.api(refreshBrief, { companyId });
  expect((await briefOf(app)).milestones?.filter(({ deal }) => deal === 'd1')).toEqual([]);
});

test('a failed rebuild leaves the brief as it was, and says why', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, said([fact('priorities', 'Cold chain')]));
  await app.api(refreshBrief, { companyId });
  ai.say('I am sorry.');
  expect(await rebuilt(app)).toMatchObject({ error: expect.stringContaining('could not be read') });
  ai.say({ json: {} });
  expect(await rebuilt(app)).toMatchObject({ error: expect.stringContaining('stays as it was') });
  expect(await briefOf(app)).toMatchObject({ priorities: ['Cold chain [note]'] });
});

test('two folds of one brief run in turn, and neither undoes the other', async () => {
  const app = await startApp();
  const answers = [said([fact('signals', 'One')]), said([fact('signals', 'Two')])];
  await scriptAi(app, async () => (await new Promise((done) => setTimeout(done, 50)), answers.shift() ?? ''));
  const call = (id: string) => ({ kind: 'transcript', at: ago(0), rec: { id, summary: `Call ${id}` } });
  await Promise.all(['a', 'b'].map((id) => app.use(accountBriefs)._briefFold(companyId, [call(id)])));
  expect(await briefOf(app)).toMatchObject({
    signals: ['Two [call]', 'One [call]'],
    folded: { 'transcript:a': expect.any(String), 'transcript:b': expect.any(String) },
  });
});

test('a document reaches its account’s brief unasked, to its last page; a meeting’s preparation never does', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, said([]));
  const extractedText = `${'The cold room has eleven doors. '.repeat(940)}The last page asks for alarms.`;
  await app.store.put('document', { id: 'doc1', filename: 'Assessment.pdf', entityType: 'contact', entityId: 'p1', extractedText });
  await app.store.put('document', { id: 'prep', filename: 'Prep.pdf', ...about, source: 'meeting_prep', extractedText });
  for (const id of ['doc1', 'prep']) app.use(docFold).afterExtract(app.store.get('document', id)!);
  await vi.waitFor(
    () => expect(app.store.get('account_brief', 'brief_c1')?.folded).toMatchObject({ 'document:doc1': expect.any(String) }),
    10_000,
  );
  const read = ai.asked.map(({ prompt }) => prompt).join('');
  expect([read.includes('The last page asks for alarms.'), read.includes('(part 6 of 6)'), read.includes('Prep.pdf')]).toEqual([
    true,
    true,
    false,
  ]);
});

test('the sweep reads new conversations of accounts that have a brief, each once', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, said([fact('priorities', 'Cold chain')]));
  await _commFold(app);
  expect(ai.asked).toHaveLength(0);
  await app.api(refreshBrief, { companyId });
  await _commFold(app);
  await app.store.put('note', { id: 'n2', text: 'Dana asks for a second gateway.', date: ago(0), ...about });
  await _commFold(app);
  await _commFold(app);
  expect([ai.asked.length, ai.asked[1]?.prompt.includes('second gateway')]).toEqual([2, true]);
});

test('a note that was corrected is read again, and the sweep takes what is of last month but came only now', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, said([]));
  await app.api(refreshBrief, { companyId });
  await app.api(editNote, { id: 'n1', text: 'They want no loss in either cold room this summer.' });
  expect(await app.api(refreshBrief, { companyId })).toMatchObject({ folded: 1 });
  expect(ai.asked[1]?.prompt).toContain('either cold room');

  await _commFold(app);
  await app.store.put('note', { id: 'n2', text: 'At the fair they asked for alarms.', ...about, createdAt: ago(25) });
  const extractedText = 'The plan of the second site has eleven doors and three rooms.';
  await app.store.put('document', { id: 'plan', filename: 'Plan.pdf', uploadedAt: ago(40), extractedText, ...about });
  await _commFold(app);
  expect(ai.asked.at(-1)?.prompt).toMatch(/eleven doors[^]*asked for alarms/);
});

test('a meeting that got another name, or another account, leaves the brief at the next update', async () => {
  const app = await startApp();
  await scriptAi(app, said([]), said([]));
  const meeting = { activityType: 'meeting', status: 'done', companyId };
  await app.store.put('activity', { id: 'a1', subject: 'Intro', meetingStart: ago(5), ...meeting });
  await app.store.put('activity', { id: 'a2', subject: 'Call: for others', meetingStart: ago(4), ...meeting });
  const told = async (): Promise<unknown> => {
    await app.api(refreshBrief, { companyId });
    const { timeline, milestones } = await briefOf(app);
    return [timeline, milestones].map((events) => events?.map(({ what }) => what));
  };
  const before = ['Meeting: Intro [meeting]', 'Call: for others [meeting]'];
  expect(await told()).toEqual([before, before]);
  await app.store.patch('activity', 'a1', { subject: 'Intro with Dana' });
  await app.store.patch('activity', 'a2', { companyId: 'c2' });
  const after = ['Meeting: Intro with Dana [meeting]'];
  expect(await told()).toEqual([after, after]);
});

test.each([companyId, 'north'])('the sweep follows text messages too, of a company as of a partner: %s', async (account) => {
  const rows: { id: string; at: string; fromMe: boolean; text: string }[] = [];
  const texting = {
    _smsThread: async () => ({ ok: true, rows, handles: 1 }),
    _smsRecent: async () => rows.slice(-1).map((row) => ({ ...row, contactId: 'p1', name: 'Dana', attachment: false })),
  } as unknown as Messages;
  const app = await startApp({ services: [provide(messages, () => texting)] });
  await app.store.put('partner', { id: 'north', name: 'Northquay Resellers' });
  const [of, entityType] = account === 'north' ? [{ partnerId: account, companyId: '' }, 'partner'] : [{ companyId }, 'company'];
  await app.store.patch('contact', 'p1', { mobile: '(503) 555-0123', ...of });
  const ai = await scriptAi(app, said([]));
  await app.store.put('note', { id: 'n0', text: 'They sell on the coast.', date: ago(3), entityType, entityId: account });
  await app.api(refreshBrief, { companyId: account, entityType });
  await _commFold(app);
  rows.push({ id: 't1', at: ago(0), fromMe: false, text: 'Can you bring two?' });
  await _commFold(app);
  expect(ai.asked.map(({ prompt }) => prompt.includes('Can you bring two?'))).toEqual([false, true]);
  // Of a long talk, what was said last.
  const more = Array.from({ length: 100 }, (_, at) => ({
    id: `m${at}`,
    at: ago(0),
    fromMe: true,
    text: `${at} ${'and so on '.repeat(6)}`,
  }));
  rows.push(...more, { id: 't2', at: ago(0), fromMe: false, text: 'We sign on Monday.' });
  await _commFold(app);
  expect(ai.asked[2]?.prompt).toMatch(/TEXT MESSAGES with [^]*We sign on Monday\./);
});

test('the brief of a partner is written from its mail and clips too, and follows them', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, said([fact('priorities', 'Joint fairs')]));
  await app.store.put('partner', { id: 'north', name: 'Northquay Resellers' });
  await app.store.put('opportunity', { id: 'own', name: 'Resale', partnerId: 'north', stage: 'Closed Won', stageEnteredAt: ago(5) });
  await app.store.put('opportunity', { id: 'brought', name: 'Docks', partnerId: 'north', companyId, stage: 'Proposal' });
  const extractedText = 'The terms of resale for the whole of next year.';
  await app.store.put('document', { id: 'terms', filename: 'Terms.pdf', entityType: 'opportunity', entityId: 'own', extractedText });
  await app.store.put('contact', { id: 'una', firstName: 'Una', partnerId: 'north' });
  const told = 'What Una says about the branches in the north.';
  await app.store.put('document', { id: 'una1', filename: 'Una.pdf', entityType: 'contact', entityId: 'una', extractedText: told });
  await app.store.put('clip', {
    id: 'clip',
    url: 'https://northquay.example',
    companyId: 'north',
    summary: 'They open a branch in Oslo.',
    capturedAt: ago(2),
  });
  await app.api(refreshBrief, { companyId: 'north', entityType: 'partner' });
  const prompt = ai.asked[0]?.prompt ?? '';
  expect(prompt).toMatch(/RECORD: Northquay Resellers[^]*- Resale, Closed Won[^]*a branch in Oslo/);
  expect(['terms of resale', 'Una says', 'Docks'].map((words) => prompt.includes(words))).toEqual([true, true, false]);
  await app.store.put('note', { id: 'n2', text: 'They want a stand in May.', date: ago(0), entityType: 'partner', entityId: 'north' });
  await _commFold(app);
  expect(ai.asked[1]?.prompt).toMatch(/RECORD: Northquay Resellers[^]*a stand in May/);
});

test('what came out of an event that is over moves to what happened', async () => {
  const app = await startApp();
  const day = localDay(new Date(ago(20)));
  const risk = `The board meeting on ${day} froze the budget`;
  await scriptAi(app, said([fact('risks', risk), fact('risks', 'Budget is tight')]));
  await app.api(refreshBrief, { companyId });
  const { risks, milestones } = await briefOf(app);
  expect([risks, milestones]).toEqual([['Budget is tight [note]'], [{ date: day, what: `${risk} [note]` }]]);
});

test('a talk that was pasted as a note reaches the brief once it was evaluated', async () => {
  const app = await startApp();
  const ai = await scriptAi(app, said([]));
  await app.api(refreshBrief, { companyId });
  await app.store.put('note', { id: 'talk', text: 'Dana: Two of them, please.', isTranscript: true, date: ago(0), ...about });
  await _commFold(app);
  ai.say({ json: { evaluation: 'Dana takes two.', nextSteps: ['Send the contract'] } }, said([]));
  await app.api(evaluateMeeting, { noteId: 'talk' });
  await _commFold(app);
  expect(ai.asked).toHaveLength(3);
  expect(ai.asked[2]?.prompt).toMatch(/TRANSCRIPT: [^]*Dana takes two\.\nnext steps: Send the contract/);
});
