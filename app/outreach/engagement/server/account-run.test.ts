import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { accountReturns, allAccounts, saveBaselines, trackAccount } from '../shared/account-routes.ts';
import { DAY } from '../shared/cycles.ts';
import { today } from '../shared/engagement-return.ts';
import { _acctEng } from './door.ts';

let app: TestApp;
beforeEach(async () => {
  app = await startTestApp(features);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik' });
  for (const id of ['dana', 'tomas', 'ruth'])
    await app.store.put('contact', { id, firstName: id, email: `${id}@marsvik.example`, companyId: 'sea' });
});
afterEach(() => app.close());

const ago = (days: number): number => app.now() - days * DAY;
function mailFrom(contactId: string, days: number, more: object = {}): Promise<unknown> {
  const date = new Date(ago(days)).toISOString();
  return app.store.put('email', {
    id: `${contactId}${days}`,
    dir: 'in',
    addr: `${contactId}@marsvik.example`,
    contactId,
    companyId: 'sea',
    date,
    ...more,
  });
}

test('a lost account that writes again is listed until it is put aside, and can be scored from that day', async () => {
  await app.store.put('opportunity', { id: 'o', companyId: 'sea', stage: 'Closed Lost', closeDate: today(ago(20)) });
  // An AI proposed it, and the user has not said yes.
  const guess = { id: 'guess', companyId: 'sea', stage: 'Proposal', _pendingConfirm: true };
  await app.store.put('opportunity', guess);
  const closed = (await app.use(_acctEng).all())[0]?.closedDeal?.day;
  expect(closed).toBe(today(ago(20)));
  await Promise.all([
    mailFrom('dana', 30),
    mailFrom('dana', 9, { mailClass: 'newsletter' }),
    // Not every program marks an absence note as one.
    mailFrom('ruth', 8, { subject: 'Automatic reply: Prices' }),
    mailFrom('tomas', 4),
  ]);
  app.use(_acctEng).release(0);
  const since = today(ago(4));
  expect(await app.api(accountReturns, {})).toMatchObject({
    back: [{ name: 'Marsvik', back: { since, what: '1 email from them' } }],
    tracked: [],
  });

  const error = `Pick a day from ${closed} (when the deal closed) to today.`;
  expect(await app.api(trackAccount, { companyId: 'sea', from: today(ago(21)) })).toEqual({ ok: false, error });
  const engagement = { status: 'open', tracking: { from: since }, counts: { in: 1 } };
  expect(await app.api(trackAccount, { companyId: 'sea', from: since })).toMatchObject({ engagement });
  expect(await app.api(accountReturns, {})).toMatchObject({ back: [], tracked: [{ id: 'sea' }] });
  await app.api(trackAccount, { companyId: 'sea', off: true });
  await app.api(trackAccount, { companyId: 'sea', dismiss: true });
  expect(await app.api(accountReturns, {})).toMatchObject({ back: [], tracked: [] });
});

test('whoever was not on the closed deal brings the account back too, and counts once it is scored again', async () => {
  await app.store.put('opportunity', {
    id: 'o',
    companyId: 'sea',
    stage: 'Closed Won',
    closeDate: today(ago(20)),
    people: ['dana', 'tomas'],
  });
  await mailFrom('dana', 30);
  await mailFrom('ruth', 25);
  await mailFrom('dana', 5);
  expect(await app.api(accountReturns, {})).toMatchObject({ back: [] });
  await app.store.put('contact', { id: 'iris', firstName: 'Iris', email: 'iris@marsvik.example', companyId: 'sea' });
  await mailFrom('iris', 4);
  app.use(_acctEng).release(0);
  const back = { since: today(ago(4)), why: 'someone new on their side', n: 1 };
  expect(await app.api(accountReturns, {})).toMatchObject({ back: [{ back }] });
  const engagement = { counts: { in: 1, people: 1 } };
  expect(await app.api(trackAccount, { companyId: 'sea', from: today(ago(4)) })).toMatchObject({ engagement });
});

test('what they wrote before the user closed an overdue deal is no return', async () => {
  await app.store.put('opportunity', { id: 'o', companyId: 'sea', stage: 'Proposal', closeDate: today(ago(20)) });
  await mailFrom('dana', 4);
  await app.store.patch('opportunity', 'o', { stage: 'Closed Lost' });
  expect(await app.api(accountReturns, {})).toMatchObject({ back: [] });
  // Had they closed it a day earlier, it would be news.
  await app.store.patch('opportunity', 'o', { closedDay: today(ago(5)) });
  app.use(_acctEng).release(0);
  expect(await app.api(accountReturns, {})).toMatchObject({ back: [{ back: { n: 1, since: today(ago(4)) } }] });
});

test('a customer who reads their zone is nobody new there, by whichever link they came, and it counts as shared', async () => {
  await app.store.put('opportunity', { id: 'o', companyId: 'sea', stage: 'Closed Won', closeDate: today(ago(20)) });
  await mailFrom('dana', 30);
  const content = { viewers: { r: { email: 'dana@marsvik.example', name: 'Dana C.' } } };
  const visitOf = (days: number, who: Partial<Act>): Act => ({ kind: 'view', at: new Date(ago(days)).toISOString(), ...who });
  const zones = [
    { id: 'account', entityId: 'sea', activity: [visitOf(3, { name: 'Prospect' })] },
    { id: 'personal', entityType: 'contact', entityId: 'dana', content, activity: [visitOf(2, { name: 'D. Castell', ref: 'r' })] },
  ];
  for (const zone of zones) await app.store.put('prospect_room', { roomToken: zone.id, ...zone });
  expect(await app.api(accountReturns, {})).toMatchObject({ back: [], tracked: [] });
  const engagement = { counts: { zone: 2, people: 1 } };
  expect(await app.api(trackAccount, { companyId: 'sea', from: today(ago(20)) })).toMatchObject({ engagement });
});

test('only mails with links that are tracked tell whether somebody acts on them', async () => {
  await app.store.put('opportunity', { id: 'o', companyId: 'sea', stage: 'Proposal' });
  await mailFrom('dana', 1);
  const track = { toKey: 'dana@marsvik.example', links: ['https://quorvel.example/'] };
  const clicks = async (): Promise<unknown> => {
    app.use(_acctEng).release(0);
    return (await app.use(_acctEng).all())[0]?.parts.find(({ key }) => key === 'clicks');
  };
  for (const at of [2, 3, 4, 5, 6]) {
    const sent = { contactId: 'dana', contactEmail: track.toKey, status: 'sent', sentAt: new Date(ago(at)).toISOString() };
    await app.store.put('email_send', { id: `s${at}`, trackId: `t${at}`, ...sent });
    await app.store.put('email_track', { id: `t${at}`, ...track, links: [] });
  }
  expect(await clicks()).toMatchObject({ v: null });
  for (const at of [2, 3, 4, 5, 6]) await app.store.patch('email_track', `t${at}`, track);
  expect(await clicks()).toMatchObject({ v: 0, text: '0 clicks in 5 tracked emails' });
});

test('a colleague who writes to them with a copy to the user is nobody of theirs', async () => {
  await app.saveConfig({ userEmail: 'elin@quorvel.example' });
  await app.store.put('opportunity', { id: 'o', companyId: 'sea', stage: 'Closed Lost', closeDate: today(ago(20)) });
  const mail = {
    from: 'Ida Berg <ida@quorvel.example>',
    addr: 'ida@quorvel.example',
    to: 'dana@marsvik.example',
    cc: 'elin@quorvel.example',
  };
  await mailFrom('dana', 4, mail);
  expect(await app.api(accountReturns, {})).toMatchObject({ back: [] });
});

test('whoever puts one account aside sees the others at once, without a wait for all to be scored again', async () => {
  await app.store.put('company', { id: 'lake', companyName: 'Norrvik' });
  await app.store.put('contact', { id: 'ida', firstName: 'Ida', email: 'ida@norrvik.example', companyId: 'lake' });
  for (const companyId of ['sea', 'lake'])
    await app.store.put('opportunity', { id: `o-${companyId}`, companyId, stage: 'Closed Lost', closeDate: today(ago(20)) });
  await mailFrom('dana', 4);
  await mailFrom('ida', 3, { addr: 'ida@norrvik.example', companyId: 'lake' });
  expect(await app.api(accountReturns, {})).toMatchObject({ back: [{ id: 'lake' }, { id: 'sea' }] });
  await mailFrom('ida', 1, { addr: 'ida@norrvik.example', companyId: 'lake' });
  await app.api(trackAccount, { companyId: 'sea', dismiss: true });
  expect(await app.api(accountReturns, {})).toMatchObject({ back: [{ id: 'lake', back: { n: 1 } }] });
});

test('an open deal is read by its own people and its product’s answers; one without an account is left out', async () => {
  await app.store.put('product', { id: 'p', name: 'Loggers' });
  await app.store.put('opportunity', {
    id: 'o',
    companyId: 'sea',
    stage: 'Proposal',
    product: 'Loggers',
    people: ['dana', 'tomas'],
    businessType: 'Renewal',
  });
  await app.store.put('opportunity', { id: 'orphan', companyId: 'gone', stage: 'Proposal' });
  await Promise.all([mailFrom('dana', 3), mailFrom('ruth', 2)]);
  await app.api(saveBaselines, { products: { p: { new: { cycleDays: 40, meetings: 2, contacts: 2, replyDays: 0.1 } } } });
  const account = {
    id: 'sea',
    kind: 'existing',
    counts: { in: 1, people: 1 },
    baseline: { cycleDays: 20, replyDays: 0.25 },
    compare: { of: 1, text: '' },
  };
  expect(await app.api(allAccounts, {})).toMatchObject({ accounts: [account] });
  expect(await app.use(_acctEng).forZone('sea')).toMatchObject({ status: 'open', basis: expect.stringContaining('this product') });
  expect(await app.api(trackAccount, { companyId: 'sea' })).toEqual({
    ok: false,
    error: 'This account has an open deal, so it is being scored already.',
  });
});

test('two accounts that are merged into a third stand there as one', async () => {
  for (const id of ['lake', 'bay']) await app.store.put('company', { id, companyName: `Marsvik ${id}` });
  for (const companyId of ['sea', 'lake']) await app.store.put('opportunity', { id: `o-${companyId}`, companyId, stage: 'Proposal' });
  const ida = { addr: 'ida@norrvik.example', companyId: 'lake' };
  await app.store.put('contact', { id: 'ida', email: ida.addr, companyId: 'lake' });
  await Promise.all([mailFrom('dana', 3), mailFrom('ida', 3, ida)]);
  expect(await app.api(allAccounts, {})).toMatchObject({ scored: 2 });
  await app.store.patch('email', 'dana3', { companyId: 'bay' });
  for (const companyId of ['sea', 'lake']) await app.store.patch('opportunity', `o-${companyId}`, { companyId: 'bay' });
  await Promise.all(['sea', 'lake'].map((id) => app.use(_acctEng).leave(id, 'bay')));
  expect(await app.api(allAccounts, {})).toMatchObject({ accounts: [{ id: 'bay' }], scored: 1 });
});

test('accounts that go while all are being scored are out of the list once it is there', async () => {
  for (const id of ['north', 'south']) {
    await app.store.put('company', { id, companyName: `Marsvik ${id}` });
    await app.store.put('opportunity', { id: `o-${id}`, companyId: id, stage: 'Proposal' });
  }
  const engagement = app.use(_acctEng);
  const scored = engagement.all({ force: true });
  await Promise.all(['north', 'south'].map((id) => engagement.leave(id)));
  const ids = (rows: readonly { id: string }[]): string[] => rows.map(({ id }) => id).filter((id) => /north|south/.test(id));
  expect(ids(await scored)).toEqual(['north', 'south']);
  expect(ids(await engagement.all())).toEqual([]);
  for (const id of ['north', 'south'])
    for (const [type, key] of [
      ['company', id],
      ['opportunity', `o-${id}`],
    ] as const)
      await app.store.remove(type, key);
});

test('a colleague’s account is theirs to score, and one without a deal leaves the list', async () => {
  await app.store.put('company', { id: 'lake', companyName: 'Norrvik' });
  const theirs = { id: 'theirs', companyId: 'lake', stage: 'Proposal', owner: 'Ida Berg', syncedFromInstall: 'inst_ida' };
  await app.store.put('opportunity', theirs);
  const met = { activityType: 'meeting', status: 'done', meetingStart: new Date(ago(2)).toISOString(), syncedFromInstall: 'inst_ida' };
  await app.store.put('activity', { id: 'met', companyId: 'lake', ...met });
  await app.store.put('opportunity', { id: 'o', companyId: 'sea', stage: 'Proposal' });
  await mailFrom('dana', 3);
  expect(await app.api(allAccounts, { top: 5 })).toMatchObject({ accounts: [{ id: 'sea' }], scored: 1 });
  // One that is merged is listed as the one that stays, at once.
  await app.store.put('company', { id: 'bay', companyName: 'Marsvik Bay' });
  await app.api(dupesMerge, { type: 'company', keepId: 'bay', mergeIds: ['sea'] });
  await expect.poll(() => app.api(allAccounts, { top: 5 })).toMatchObject({ accounts: [{ id: 'bay', name: 'Marsvik Bay' }], scored: 1 });
  await app.store.remove('opportunity', 'o');
  app.use(_acctEng).release(0);
  expect(await app.api(allAccounts, {})).toMatchObject({ accounts: [] });
  expect(app.store.get('account_engagement', 'sea')?.hasOpenDeal).toBe(false);
});

test('a meeting whose transcript was filed days later is one, and one of the own side is none', async () => {
  await app.store.put('opportunity', { id: 'o', companyId: 'sea', stage: 'Proposal' });
  const day = (days: number): string => new Date(ago(days)).toISOString();
  await app.store.put('activity', { id: 'met', companyId: 'sea', activityType: 'meeting', status: 'done', meetingStart: day(4) });
  const note = { companyId: 'sea', entityId: 'sea', isTranscript: true, text: 'Dana: two doors' };
  await app.store.put('note', { ...note, id: 'late', activityId: 'met', date: day(2) });
  // Their own side did not take part in this one.
  await app.store.put('activity', { id: 'ours', companyId: 'sea', activityType: 'internal_meeting', status: 'done', meetingStart: day(6) });
  await app.store.put('note', { ...note, id: 'prepared', activityId: 'ours', date: day(6) });
  expect(await app.api(allAccounts, { top: 5 })).toMatchObject({ accounts: [{ id: 'sea', counts: { meetings: 1 } }] });
});

test('a page opened after a start shows the scores of the last run until all are scored anew', async () => {
  await app.store.put('opportunity', { id: 'o', companyId: 'sea', stage: 'Proposal' });
  await mailFrom('dana', 3);
  const ask = { top: 5, soon: true };
  const first = await app.api(allAccounts, ask);
  expect(first).toMatchObject({ accounts: [{ id: 'sea', name: 'Marsvik' }], scored: 1, back: 0 });
  await mailFrom('tomas', 2);
  app.use(_acctEng).release(0);
  expect(await app.api(allAccounts, ask)).toMatchObject({ ...first, back: null });
  expect(await app.api(allAccounts, { top: 5 })).toMatchObject({ accounts: [{ id: 'sea', counts: { in: 2 } }], scored: 1 });
});
