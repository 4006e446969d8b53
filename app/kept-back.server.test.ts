// Marked words go through the book; none may be in what leaves for those whom the app says they never reach.
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { TestApp } from '#core/server/testing.ts';
import { openZip } from '#core/server/zip-reader.ts';
import { accountInsights, recordContext } from '#ai/models/server/door.ts';
import { snapshots } from '#book/backup/server/door.ts';
import { briefIdOf } from '#day/briefs/shared/account-brief.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { createWebsite } from '#packs/websites/shared/website-routes.ts';
import { buildSite } from '#packs/websites/server/site-work.ts';
import { publishBuyerZone } from '#packs/homes/shared/buyer-zone.ts';
import { publishFind } from '#packs/homes/shared/find/find.ts';
import { publishSellerPage, sellerWeekly } from '#packs/homes/shared/seller-page.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { feedbackOut, publishDay, summaryOut } from '#packs/showings/shared/showing-day.ts';
import { orgRecords, teamJournal } from '#team/sync/server/door.ts';
import { publishZone } from '#zones/hub/shared/zone.ts';
import { erasePerson } from '#team/privacy/shared/privacy.ts';
import { usageSummary } from '#team/usage/shared/heartbeat.ts';
import { readPrefill } from '#zones/builder/shared/routes.ts';
import { enrolment } from '#outreach/sequences/server/door.ts';
import { setUpPartner } from '#zones/partner-zones/shared/partner-zone.ts';
import { workZones } from '#zones/work-zones/server/door.ts';
import { saveAccountShare } from '#zones/work-zones/shared/files/account-share.ts';
import { setChat } from '#zones/work-zones/shared/files/chat.ts';
import { publishWorkZone, shareWorkZone } from '#zones/work-zones/shared/routes.ts';
import { exchange, notedDown, startTeam } from '../services/cloud/testing-team.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { features } from './features.server.ts';

/** The texts of all requests to the cloud since it was last asked. */
function listen(cloud: { address: string }): () => string {
  let sent: string[] = [];
  const reach = globalThis.fetch;
  vi.spyOn(globalThis, 'fetch').mockImplementation((to, init = {}) => {
    if (String(to instanceof Request ? to.url : to).startsWith(cloud.address)) sent.push(String(init.body));
    return reach(to, init);
  });
  onTestFinished(() => void vi.restoreAllMocks());
  return () => {
    const text = sent.join('\n');
    sent = [];
    return text;
  };
}
const marksIn = (text: string, mark: RegExp): string[] => [...new Set(text.match(mark))].toSorted();

function everythingIn({ store }: TestApp): string {
  const tables = store.rawAll<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'").map(({ name }) => name);
  return JSON.stringify(tables.filter(isTableName).map((table) => store.getAll(table)));
}

const hour = 3_600_000;
const ago = (hours: number): string => new Date(Date.now() - hours * hour).toISOString();

async function fillAccount({ store }: TestApp): Promise<void> {
  const put = (table: string, record: AnyRecord): unknown => isTableName(table) && store.put(table, record as never);
  const on = { entityType: 'company', entityId: 'Comp-1', companyId: 'Comp-1', createdAt: ago(50), date: ago(50) };
  await put('company', { id: 'Comp-1', companyName: 'Marsvik', space: 'work' });
  await put('company', { id: 'Comp-life', companyName: 'OWN-dentist', space: 'life' });
  await put('contact', { id: 'Cont-1', companyId: 'Comp-1', firstName: 'Elin', email: 'elin@marsvik.example' });
  await put('contact', { id: 'Cont-2', companyId: 'Comp-1', firstName: 'OWN-TEAM-proposed', _pendingConfirm: true });
  await put('contact', { id: 'Cont-3', companyId: 'Comp-life', firstName: 'OWN-hygienist' });
  await put('opportunity', {
    id: 'Opp-1',
    companyId: 'Comp-1',
    name: 'Cold room',
    stage: 'Proposal',
    amount: 184_000,
    partnerName: 'Corvane',
  });
  const won = { stage: 'Closed Won', closeDate: ago(50).slice(0, 10), amount: 90 };
  await put('opportunity', { id: 'Opp-3', companyId: 'Comp-life', name: 'OWN-teeth', ...won });
  await put('opportunity', { id: 'Opp-2', companyId: 'Comp-1', name: 'OWN-TEAM-guess', stage: 'Proposal', _pendingConfirm: true });
  await put('note', { id: 'kept', ...on, text: 'OWN-note', scopeOverride: 'internal', teamSyncOff: true });
  // A note for all, and the ways to keep one to the team.
  const kept: [string, object][] = [
    ['plain', { title: '', text: 'TOLD-note for €184,000' }],
    ['marked', { internal: true }],
    ['scope', { scopeOverride: 'internal' }],
    ['meeting', { noteType: 'Internal meeting', aiEvaluation: 'TEAM-evaluation', aiNextSteps: ['Ben Ash: TEAM-step'] }],
    ['words', { title: 'Call', noteType: 'call', text: 'Ann - 0:01 TEAM-said word for word' }],
    ['insight', { kind: 'ai_summary', internal: true }],
    ['retelling', { kind: 'ai_summary', createdAt: ago(40), title: '', text: 'AGAIN-summary' }],
    ['recording', { transcriptId: 'Tx-1', isTranscript: true, scopeOverride: 'internal' }],
  ];
  for (const [id, fields] of kept) await put('note', { id, ...on, title: `TEAM-${id}`, text: `TEAM-${id}`, ...fields });
  // One call is kept to the team by its note, the other by its meeting.
  const call = {
    companyId: 'Comp-1',
    title: 'TEAM-call',
    summary: 'TEAM-summary',
    text: 'TEAM-spoken',
    status: 'done',
    createdAt: ago(60),
  };
  await put('transcript', { id: 'Tx-1', ...call });
  await put('transcript', { id: 'Tx-2', ...call, activityId: 'Act-1', createdAt: ago(90) });
  await put('activity', {
    id: 'Act-1',
    ...on,
    activityType: 'internal_meeting',
    subject: 'TEAM-talk',
    meetingStart: ago(90),
    status: 'done',
  });
  await put('activity', {
    id: 'Act-3',
    ...on,
    activityType: 'meeting',
    subject: 'TEAM-review',
    meetingStart: ago(70),
    status: 'done',
    attendees: [{ email: 'ann@quill.example' }, { email: 'Ben@quill.example' }],
  });
  await put('activity', { id: 'Act-2', ...on, activityType: 'meeting', subject: 'TOLD-visit', meetingStart: ago(30), status: 'done' });
  const text = 'TEAM-page of a file that stays off Work Zones, long enough to be read by a chat and to be told by a page.';
  await put('document', {
    id: 'Doc-1',
    ...on,
    filename: 'TEAM-plan.pdf',
    extractedText: text,
    digest: { summary: 'TEAM-digest' },
    wzHide: true,
  });
  const mail = { id: 'Mail-1', messageId: 'm1', companyId: 'Comp-1', contactId: 'Cont-1', from: 'elin@marsvik.example', date: ago(20) };
  await put('email', { ...mail, addr: mail.from, to: 'ann@quill.example', direction: 'in', subject: 'MAIL-subject', body: 'MAIL-words' });
  // Elin is a friend, too.
  const friend = 'elin@home.example';
  await put('contact', { ...store.get('contact', 'Cont-1')!, altEmail: friend });
  const own = { companyId: 'Comp-1', contactId: 'Cont-1', accountEmail: 'ann@gmail.com', addr: friend, body: 'OWN-words' };
  await put('email', { ...own, id: 'Own-1', messageId: 'o1', from: friend, direction: 'in', subject: 'OWN-subject', date: ago(3) });
  await put('email_send', { ...own, id: 'Own-2', to: friend, subject: 'OWN-answer', status: 'sent', sentAt: ago(2) });
  await put('thread_summary', { id: 'thsum-Own-1', threadKey: 'th|Own-1', summary: 'OWN-lead' });
  await put('thread_summary', { id: 'thsum-Mail-1', threadKey: 'th|Mail-1', summary: 'MAIL-lead\n[ ] TEAM-margin (internal)' });
}

test('what is kept to the team is on no page, and what is kept to oneself reaches no colleague', { timeout: 120_000 }, async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  const sent = listen(team.cloud);
  await ann.saveConfig({ extraInboxes: [{ email: 'ann@gmail.com' }] });
  await fillAccount(ann);
  const docs = ['Doc-1'];
  await ann.store.put('partner', { id: 'Part-1', name: 'Corvane' });

  const contacts = [{ id: 'Cont-1', name: 'Elin', email: 'elin@marsvik.example' }];
  // Whom an AI put up for review is offered no page, and gets no mail.
  expect(await ann.api(readPrefill, { entityId: 'Comp-1' })).toMatchObject({ contacts: [{ id: 'Cont-1' }] });
  await ann.store.put('sequence', { id: 'Seq-1', name: 'Hello', steps: [{ stepNum: 1, followupId: 'Fu-1', delayDays: 0 }] } as never);
  await ann.store.patch('contact', 'Cont-2', { email: 'proposed@marsvik.example' });
  expect(await ann.use(enrolment).enroll(['Cont-2'], 'Seq-1')).toMatchObject({ reasons: { 'Cont-2': 'waits for your review' } });
  expect(await ann.api(publishZone, { entityId: 'Comp-1', title: 'The cold room', contacts, blocks: [] })).toMatchObject({ ok: true });
  const customer = sent();
  const pages: string[] = [];
  // Somebody there is kept to oneself; a call with them is filed on the account all the same.
  const [when, on] = [ago(80), { companyId: 'Comp-1', entityType: 'company', entityId: 'Comp-1' }];
  const said = { companyId: 'Comp-1', title: 'OWN-call', text: 'OWN-spoken', activityId: 'Act-own', createdAt: when };
  const held = { activityType: 'call', subject: 'OWN-chat', meetingStart: when, status: 'done', transcriptId: 'Tx-own' };
  await ann.store.put('contact', { id: 'Cont-own', companyId: 'Comp-1', firstName: 'OWN-friend', teamSyncOff: true });
  await ann.store.put('activity', { id: 'Act-own', companyId: 'Comp-1', contactId: 'Cont-own', ...held });
  await ann.store.put('transcript', { id: 'Tx-own', ...said, summary: 'OWN-summary', status: 'done' });
  await ann.store.put('note', { id: 'own', ...said, ...on, noteType: 'meeting', transcriptId: 'Tx-own', aiEvaluation: 'OWN-summary' });
  for (const [email, lens] of [
    ['cy@quill.example', 'team'],
    ['max@quill.example', 'manager'],
  ] as const)
    await ann.api(shareWorkZone, { person: { email, name: 'Ben Ash' }, accountId: 'Comp-1', lens });
  const pia = { email: 'pia@corvane.example', name: 'Pia Lund' };
  const partners = {
    partnerId: 'Part-1',
    people: [pia],
    excluded: [],
    tell: '',
    notify: 'off',
    share: {},
    show: { activity: true },
    extra: [],
  };
  expect(await ann.api(setUpPartner, partners)).toMatchObject({ ok: true });
  await ann.api(saveAccountShare, { cid: 'Comp-1', show: docs, ask: docs, partners: docs });
  // Shared as a customer, it turned out to be the user's own.
  await ann.store.put('company', { id: 'Comp-4', companyName: 'OWN-garage', space: 'work' });
  await ann.api(shareWorkZone, { person: { email: 'cy@quill.example', name: 'Cy' }, accountId: 'Comp-4', lens: 'team' });
  await ann.store.patch('company', 'Comp-4', { space: 'life' });
  for (const zone of ann.use(workZones).all()) {
    await ann.api(setChat, { id: zone.id, on: true });
    sent();
    expect(await ann.api(publishWorkZone, { id: zone.id })).toMatchObject({ ok: true });
    const page = sent();
    pages.push(page);
    expect([zone.email, marksIn(page, /TOLD-\w+/g)]).toEqual([zone.email, ['TOLD-note', 'TOLD-visit']]);
    if (zone.email === pia.email) expect(marksIn(page, /MAIL-\w+|AGAIN-\w+|184.?000/g)).toEqual([]);
    else expect(marksIn(page, /MAIL-lead|AGAIN-\w+/g)).toEqual(['AGAIN-summary', 'MAIL-lead']);
  }
  expect(pages).toHaveLength(3);
  expect(customer).toContain('TOLD-visit');
  expect(marksIn([customer, ...pages].join('\n'), /(?:OWN|TEAM)-[\w-]+/g)).toEqual([]);
  const own = { note: 'own', activity: 'Act-own', transcript: 'Tx-own', contact: 'Cont-own' } as const;
  for (const type of ['note', 'activity', 'transcript', 'contact'] as const) await ann.store.remove(type, own[type]);

  // What an AI reads for a text that goes to others, and what stands for {{ai_insights}} in a mail.
  const read = await ann.use(recordContext)('company', 'Comp-1', 'toOthers');
  const insight = await ann.use(accountInsights)._resolveEntityAiInsights('Comp-1', ann.loadConfig(), {}, { noGenerate: true });
  expect(marksIn(read, /TOLD-\w+/g)).toEqual(['TOLD-note', 'TOLD-visit']);
  // These are kept off Work Zones alone.
  expect(marksIn(read + insight, /(?:OWN|TEAM|AGAIN)-[\w-]+/g)).toEqual(['TEAM-page', 'TEAM-plan', 'TEAM-said']);

  // Usage reports are counts, and go out sealed.
  const report = JSON.stringify(await ann.api(usageSummary, {}));
  expect(report).toContain('ownedAccounts');
  expect(marksIn(report, /(?:OWN|TEAM|TOLD|MAIL)-[\w-]+|Marsvik|Elin/g)).toEqual([]);

  // Kept to oneself before it had left.
  await ann.store.put('company', { id: 'Comp-5', companyName: 'OWN-plan', space: 'work' });
  await notedDown();
  await ann.store.patch('company', 'Comp-5', { teamSyncOff: true });
  await notedDown();
  await ann.use(teamJournal).push();
  await exchange(ann, ben);
  await ben.use(teamJournal)._tsCorpCycle();
  const theirs = everythingIn(ben);
  // Colleagues are the team.
  expect(theirs).toContain('TEAM-scope');
  expect(marksIn(theirs, /OWN-[\w-]+/g)).toEqual([]);

  // What an AI wrote of it here is no more the member's own than the rest: it is in no backup, and goes with the membership.
  await ben.store.put('account_brief', { id: briefIdOf('Comp-1'), companyId: 'Comp-1', summary: 'TEAM-retold' });
  const marks = /(?:TEAM|TOLD|MAIL)-[\w-]+|Marsvik/g;
  const backup = join(ben.dataDir, 'backup.zip');
  // Nor does a member make it theirs by a setting.
  await ben.api(writeConfig, { orgSyncHub: true, orgSyncOrgId: '', recSync: { backupPolicy: 'include' }, backupIncludeSynced: true });
  await ben.use(snapshots).write(ben.loadConfig(), backup);
  const zip = await openZip(backup);
  for (const entry of zip.entries) expect([entry.name, marksIn(String(await zip.read(entry)), marks)]).toEqual([entry.name, []]);
  await zip.close();
  expect(await ben.use(orgRecords)._rsPurgeOrgData()).toMatchObject({ ok: true });
  expect(marksIn(everythingIn(ben), marks)).toEqual([]);
});

test(
  'what an agent notes for themselves is on no page, site or mail of buyers, sellers and other agents',
  { timeout: 120_000 },
  async () => {
    await using world = await startWorld(features, ['ida@homes.example']);
    const [ida] = world.installs;
    const { store } = ida;
    await ida.api(installPack, { id: 'real_estate', sample: true });
    const own = (...fields: string[]): object => Object.fromEntries(fields.map((field) => [field, `OWN-${field}`]));
    const faq = [
      { key: 'a', q: 'TOLD-question', a: 'Yes', public: true },
      { key: 'b', q: 'OWN-question', a: 'No', public: false },
    ];
    const homes = await store.find('on_market');
    const days = await store.find('showing_day');
    for (const { id } of homes)
      await store.patch('on_market', id, {
        ...own('lockboxCode', 'showingInstructions', 'notes', 'commission', 'sellerPagePassword', 'sellerPageUrl'),
        faq,
        description: 'TOLD-home',
      });
    // What an AI put up for review is nobody else's yet.
    const guess = { _pendingConfirm: true, name: 'OWN-guess', address: 'OWN-guess', description: 'OWN-guess' };
    for (const home of homes)
      await store.put('on_market', { ...home, ...guess, id: `guess-${home.id}`, propertyRef: '', property: 'OWN-guess' } as never);
    for (const { id } of await store.find('buyer_need')) await store.patch('buyer_need', id, own('motivation', 'timeline', 'notes'));
    for (const { id } of await store.find('offer')) await store.patch('offer', id, own('terms', 'notes'));
    for (const { id, stops = [] } of days)
      await store.patch('showing_day', id, { stopNotes: Object.fromEntries(stops.map((stop) => [stop.id, 'OWN-stop'])) });
    const zones = store.getAll('buyer_zone');
    for (const { id } of zones) await store.patch('buyer_zone', id, own('agentNote'));

    // What an AI reads for a text to others.
    for (const [type, records] of Object.entries({ on_market: homes, showing_day: days, buyer_zone: zones }))
      for (const { id } of records)
        expect([type, marksIn(await ida.use(recordContext)(type, id, 'toOthers'), /OWN-\w+/g)]).toEqual([type, []]);

    const sent = listen(world.cloud);
    for (const { id } of zones) expect(await ida.api(publishBuyerZone, { id })).toMatchObject({ ok: true });
    const texts = [sent()];
    expect(texts[0]).toMatch(/TOLD-home[^]*TOLD-question|TOLD-question[^]*TOLD-home/);
    for (const { id: listingId } of homes.slice(0, 3)) {
      expect(await ida.api(publishSellerPage, { listingId })).toMatchObject({ ok: true });
      texts.push(JSON.stringify(await ida.api(sellerWeekly, { listingId })));
    }
    await ida.api(publishFind, {});
    for (const { id: recordId } of days) {
      expect(await ida.api(publishDay, { recordId })).toMatchObject({ ok: true });
      await ida.api(summaryOut, { recordId });
      await ida.api(feedbackOut, { recordId });
    }
    const made = await ida.api(createWebsite, { kind: 'real_estate', name: 'Ida' });
    const site = made.ok ? Object.values((await buildSite(ida, made.site)).files).map(({ body }) => String(body)) : [];
    expect(site.join('\n')).toContain('TOLD-home');
    expect(world.smtp.deliveries.length).toBeGreaterThan(1);
    // Who was erased is on no page of a day either.
    const links = days.flatMap(({ id }) => Object.entries(store.get('showing_day', id)?.zevirLinks ?? {}));
    const [[buyer = '', link = ''] = []] = links;
    expect((await fetch(link)).status).not.toBe(404);
    await ida.api(erasePerson, { id: buyer, confirm: 'ERASE' });
    expect((await fetch(link)).status).toBe(404);
    texts.push(sent(), ...site, ...world.smtp.deliveries.map(({ source }) => String(source).replace(/=\r\n/g, '')));
    expect(marksIn(texts.join('\n'), /OWN-\w+/g)).toEqual([]);
  },
);
