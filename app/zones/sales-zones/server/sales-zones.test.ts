import { expect, test } from 'vitest';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { openPage } from '../../../../services/cloud/work-page.ts';
import { features } from '#features.server.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { reviewIdOf, type CloseReview } from '#book/deals/shared/close-reason.ts';
import { sendInvites } from '#zones/mails/shared/invite-routes.ts';
import { refreshWorkZones, shareWorkZone, unpublishWorkZone } from '#zones/work-zones/shared/routes.ts';
import { readsStatus } from '../shared/routes.ts';
import { buildDemo } from './demo/build.ts';
import { make, plan } from './reads-upkeep.ts';

const boss = 'max@quill.example';
const ago = (days: number): string => localDay(new Date(inDays(-days)));

test('two reps publish for one manager: one page, a row for each, with their quarters against their quota', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const join = world.cloud.db.prepare('INSERT INTO organization_members (orgId, installId, email, name) VALUES (?, ?, ?, ?)');
  for (const [at, app] of world.installs.entries()) {
    const { installId = '', userEmail = '', userName = '' } = app.loadConfig();
    join.run('Quill', installId, userEmail, userName);
    await app.saveConfig({ quotaAmount: 300_000, quotaPeriod: 'quarter' });
    await app.store.put('company', { id: `Comp-${at}`, companyName: at ? 'Isfjord' : 'Marsvik' });
    const deal = { companyId: `Comp-${at}`, amount: 50_000 };
    await app.store.put('opportunity', { id: `Opp-${at}`, name: 'Open', stage: 'Proposal', ...deal });
    await app.store.put('opportunity', {
      id: `Won-${at}`,
      name: 'Won',
      stage: 'Closed Won',
      closeDate: ago(0),
      closeReason: 'Price',
      ...deal,
    });
    // One phone call, and a deal that stands still though the app has just rated it.
    const [date, stageEnteredAt] = [20, 40].map((days) => `${ago(days)}T09:00:00.000Z`);
    const call = { activityType: 'call', subject: 'Check-in', status: 'done', date, companyId: `Comp-${at}` };
    await app.store.put('activity', { id: `Call-${at}`, ...call });
    // And a meeting, with what was said there.
    const held = { companyId: `Comp-${at}`, entityId: `Comp-${at}`, date };
    await app.store.put('activity', { ...held, id: `Tour-${at}`, activityType: 'meeting', subject: 'Tour', status: 'done' });
    await app.store.put('note', { ...held, id: `Said-${at}`, activityId: `Tour-${at}`, noteType: 'meeting', text: 'They want two docks.' });
    await app.store.put('opportunity', { id: `Quiet-${at}`, name: 'Quiet', stage: 'Proposal', ...deal, amount: 0, stageEnteredAt });
    await app.store.put('opportunity', { id: `Kept-${at}`, name: 'Kept', stage: 'Proposal', ...deal, teamSyncOff: true });
    await app.store.put('partner', { id: `Ally-${at}`, name: 'Ally', teamSyncOff: true });
    await app.store.put('opportunity', { id: `Resale-${at}`, name: 'Kept', stage: 'Proposal', amount: 50_000, partnerId: `Ally-${at}` });
    // A colleague sells there, too.
    const theirs = { syncedFromInstall: 'install-cy', owner: 'Cy' };
    await app.store.put('opportunity', { id: `Cy-${at}`, name: 'Theirs', stage: 'Proposal', ...deal, ...theirs });
    expect(await app.api(shareWorkZone, { person: { email: boss, name: 'Max', role: 'manager' }, lens: 'manager' })).toMatchObject({
      ok: true,
    });
  }
  const [, ben] = world.installs;
  const { payload } = await openPage(ben, boss).ask('roomGet');
  const senders = payload?.work?.senders ?? [];
  expect(senders.map(({ name }) => name).sort()).toEqual(['Ann', 'Ben']);
  for (const { record, forecast, kpis } of senders) {
    expect(kpis).toMatchObject({ pipeline: 50_000, openDeals: 2, movedWeek: 1, idle: 1, won: 1, wonAmount: 50_000, lost: 0 });
    expect(record).toMatchObject({
      quarters: [{ won: 1, wonAmount: 50_000, quota: 300_000, current: true }, {}, {}, {}],
      deals: [{ name: 'Won', reason: 'Price', picked: true }],
    });
    expect(record?.deals?.[0]).not.toHaveProperty('id');
    expect([record?.acts?.map(([, ...counts]) => counts), record?.talks]).toMatchObject([
      [[1, 1, 0, 1]],
      expect.arrayContaining([
        expect.objectContaining({ title: 'Check-in', kind: 'call' }),
        expect.objectContaining({ title: 'Tour', kind: 'meeting', sum: 'They want two docks.' }),
      ]),
    ]);
    expect(record?.talks).toHaveLength(2);
    expect(forecast).toMatchObject([{ label: 'Pipeline', deals: 2 }]);
  }
  expect(await ben.api(refreshWorkZones, { why: 'sweep' })).toMatchObject({ refreshed: 0 });
  // Once its deals are closed the account leaves the page, and the work that was done there stays.
  // How often they met is no reason for it.
  const narrative = 'Won after 3 days. 2 meetings took place. 4 mails went out, 3 replies came back.';
  for (const [id, wonReason] of Object.entries({ 'Opp-1': '', 'Quiet-1': 'Our price was the lowest' })) {
    await ben.store.patch('opportunity', id, { stage: 'Closed Won', wonReason });
    await ben.store.put('close_review', { id: reviewIdOf(id), oppId: id, narrative } as CloseReview);
  }
  await ben.store.remove('opportunity', 'Cy-1');
  await ben.api(refreshWorkZones, { why: 'sweep' });
  const after = (await openPage(ben, boss).ask('roomGet')).payload?.work;
  expect(after?.accounts?.map(({ name }) => name)).toEqual(['Marsvik']);
  expect(after?.senders?.find(({ name }) => name === 'Ben')?.record).toMatchObject({
    acts: [[expect.any(String), 1, 1, 0, 1]],
    talks: [{ account: 'Isfjord' }, { account: 'Isfjord' }],
    deals: expect.arrayContaining([
      expect.objectContaining({ name: 'Open', reason: 'Not stated' }),
      expect.objectContaining({ name: 'Quiet', reason: 'Price' }),
    ]),
  });
  expect(await ben.api(readsStatus, {})).toMatchObject({ on: true, why: '' });
});

test('the demonstration page shows nothing of the user’s own, and is the same each time', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  await app.store.put('opportunity', { id: 'Opp-1', name: 'Secret', stage: 'Proposal', companyId: 'Comp-1' });
  expect(
    await app.api(shareWorkZone, { person: { email: boss, name: 'Max', role: 'manager' }, lens: 'manager', demo: 'sales' }),
  ).toMatchObject({ accounts: 14 });
  const { payload } = await openPage(app, boss).ask('roomGet');
  expect(JSON.stringify(payload)).not.toMatch(/Marsvik|Secret/);
  expect(payload?.work?.senders).toHaveLength(4);
  const now = Date.now();
  expect(buildDemo(now)).toEqual(buildDemo(now));
  const { work, blocks } = buildDemo(now);
  const corvid = work.accounts?.find(({ name }) => name === 'Corvid Logistics');
  expect(corvid).toMatchObject({
    deal: { risk: { level: 'High', penalty: 8 }, risks: ['No reply in 19 days'] },
    upcoming: [],
    tell: expect.stringContaining('Gone quiet') as string,
  });
  expect(blocks.find(({ cid }) => cid === corvid?.cid)?.body).toContain('Close date passed 4 days ago.');
  expect(work.senders?.map(({ record }) => record?.reads?.length)).toEqual([3, 1, 1, 1]);
});

test('the demonstration page mails nobody, and leaves its address to a real page once it is down', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  await app.store.put('opportunity', { id: 'Opp-1', name: 'Sensors', stage: 'Proposal', companyId: 'Comp-1' });
  const share = { person: { email: boss, name: 'Max', role: 'manager' }, lens: 'manager' } as const;
  const demo = await app.api(shareWorkZone, { ...share, demo: 'sales' });
  const id = (demo.ok && demo.roomId) || '';
  const refs = Object.keys(app.store.get('prospect_room', id)?.content?.viewers ?? {});
  expect(await app.api(sendInvites, { id, refs })).toMatchObject({ ok: false, error: expect.stringContaining('never mails anybody') });
  expect(await app.api(shareWorkZone, share)).toMatchObject({ ok: false, error: expect.stringContaining('Unpublish it first') });
  // Nor is an AI paid to read the team's work for it.
  expect(await app.api(readsStatus, {})).toMatchObject({ on: false, why: 'no manager zone is live' });
  await app.api(unpublishWorkZone, { id: (demo.ok && demo.id) || '' });
  const real = await app.api(shareWorkZone, share);
  expect(real).toMatchObject({ ok: true, accounts: 1 });
  expect(real.ok && demo.ok && real.url !== demo.url).toBe(true);
  expect(app.store.count('work_zone')).toBe(1);
});

test('a view is read once a quarter, and again only after something new', async () => {
  const now = new Date('2026-03-10T09:00').getTime();
  const read = (metric: string, runAt: string) => ({ metric, rep: '', runAt, since: '2026-01-01T00:00', until: runAt });
  const reads = [read('won', '2026-03-01T09:00'), read('calls', '2026-03-02T09:00'), read('notes', '2026-03-10T08:00')];
  expect(plan(reads, now, null, ['won', 'calls', 'notes', 'emails']).map(({ metric }) => metric)).toEqual(['emails', 'won', 'calls']);

  const ran: string[] = [];
  const lines: string[] = [];
  const deps = {
    enabled: () => ({ on: true, why: '' }),
    readsAll: () => reads,
    seed: ['won', 'calls', 'emails'],
    changedSince: async () => true,
    closedSince: async () => false,
    runRead: async ({ metric }: { metric: string }) => (ran.push(metric), { ok: true as const, headline: 'Read' }),
    log: (line: string) => lines.push(line),
  };
  const upkeep = make(deps, () => now);
  expect(await Promise.all([upkeep.run(), upkeep.run()])).toEqual([
    { ok: true, due: 3, ran: 2, failed: 0, skipped: 1 },
    { ok: true, busy: true },
  ]);
  expect([ran, lines]).toEqual([
    ['emails', 'calls'],
    ['[zone reads] 2 read(s) brought up to date for this quarter, 1 left alone (nothing new)'],
  ]);
  // Nothing is won yet in a new quarter, which must not keep the calls from being read.
  const runRead = async ({ metric }: { metric: string }) =>
    metric === 'calls' ? { ok: true as const, headline: 'Read' } : { ok: true as const, empty: true as const, windowLabel: '' };
  const early = make({ ...deps, readsAll: () => [], seed: ['revenue', 'won', 'calls'], runRead }, () => now);
  expect(await early.run()).toMatchObject({ ran: 0, failed: 2 });
  expect(await early.run()).toMatchObject({ ran: 1, failed: 2 });
  const off = make({ ...deps, enabled: () => ({ on: false, why: 'switched off' }) }, () => now);
  expect([await off.run(), off.status()]).toMatchObject([{ off: true }, { on: false, why: 'switched off', last: { off: 'switched off' } }]);
});
