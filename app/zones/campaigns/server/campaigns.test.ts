import { expect, test } from 'vitest';
import { features } from '#features.server.ts';
import type { TestApp } from '#core/server/testing.ts';
import { claimName } from '#zones/links/shared/named.ts';
import { publishZone, unpublishZone } from '#zones/hub/shared/zone.ts';
import { erasePerson } from '#team/privacy/shared/privacy.ts';
import { sendQueued } from '../../../../services/cloud/events/queue.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { fails, scriptAi } from '../../../../services/stand-ins/ai.ts';
import {
  approveMails,
  campaignId,
  campaignPass,
  campaignPreview,
  campaignSetup,
  dueMails,
  editMail,
  holdMails,
  openSignals,
  refreshCampaign,
  sendMailNow,
  startCampaign,
  stopCampaign,
  unholdMails,
  uneditMail,
  type Campaign,
  type Step,
  type StepStatus,
} from '../shared/campaign.ts';
import { seriesResults } from './door.ts';
import { pass } from './pass.ts';

const day = 86_400_000;
const elin = { id: 'Cont-1', name: 'Elin Berg', email: 'elin@marsvik.example', jobTitle: 'CFO' };
const tom = { id: 'Cont-2', name: 'Tom Dahl', email: 'tom@marsvik.example' };
const blocks = [
  { id: 'b1', kind: 'overview', title: 'Overview', body: 'Coldline watches every cold room.' },
  { id: 'b2', kind: 'pricing', title: 'Pricing', rows: [{ item: 'Coldline', price: '900' }] },
  { id: 'b3', kind: 'section', title: 'For Tom', body: 'Only Tom reads this part of the page.', audIds: ['Cont-2'] },
];

async function publish(app: TestApp, contacts = [elin, tom]): Promise<{ id: string; refs: Record<string, string> }> {
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood', companyIndustry: 'Seafood' });
  const answer = await app.api(publishZone, { entityId: 'Comp-1', title: 'The cold room', contacts, blocks });
  if (!answer.ok) throw new Error(answer.error);
  const viewers = Object.entries(app.store.get('prospect_room', answer.id)?.content?.viewers ?? {});
  return { id: answer.id, refs: Object.fromEntries(viewers.map(([ref, { name = '' }]) => [name.split(' ')[0], ref])) };
}
const later = (app: TestApp, days: number): unknown => Object.assign(app, { now: () => Date.now() + days * day });
/** The cloud takes what is due within 72 hours, and three days are longer where the clocks go back. */
async function startAnHourAgo(app: TestApp, id: string): Promise<void> {
  later(app, -0.05);
  await app.api(startCampaign, { id, mode: 'auto', via: 'relay' });
  later(app, 0);
}
const seriesOf = (app: TestApp, id: string): Campaign => app.store.get('zone_campaign', campaignId(id))!;
function statuses(app: TestApp, id: string, ref = ''): StepStatus[] {
  return seriesOf(app, id).tracks[ref]?.steps.map(({ status }) => status) ?? [];
}

test('each approved mail goes once, on its day, and only to those who may be written to', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  await app.store.put('contact', { ...tom, firstName: 'Tom' });
  const { id, refs } = await publish(app);
  const [ref = '', ofTom = ''] = [refs['Elin'], refs['Tom']];
  expect(await app.api(campaignSetup, { id })).toMatchObject({
    eligible: true,
    theirCompany: 'Marsvik Seafood',
    industry: 'Seafood',
    campaign: null,
  });

  const started = await app.api(startCampaign, { id, productName: 'Coldline', industry: '' });
  expect(started).toMatchObject({ ok: true, skipped: [], campaign: { mode: 'approve', industry: '', tracks: [{ lens: 'finance' }, {}] } });
  expect(await app.api(campaignPass, {})).toMatchObject({ sent: 0 });
  const written = await app.api(campaignPreview, { id, ref, key: 'ready' });
  expect(written.ok && [written.html.includes(`p=${ref}`), written.html.includes('For Tom')]).toEqual([true, false]);
  const priced = await app.api(campaignPreview, { id, ref, key: 'pricing' });
  // The page asks for no numbers.
  expect(priced.ok && [priced.html.includes('The pricing is on your page.'), priced.html.includes('numbers')]).toEqual([true, false]);
  expect(priced.ok && /href="([^"]+)"[^>]*>See the pricing/.exec(priced.html)?.[1]).toMatch(/p=\w+#section=b2$/);

  expect(await app.api(approveMails, { id, all: true })).toMatchObject({ changed: 10 });
  await app.config.setPassphrase('a long walk home');
  app.config.lock();
  expect(await pass(app)).toMatchObject({ failed: 0 });
  await app.config.unlock('a long walk home');
  await Promise.all([app.api(campaignPass, {}), app.api(campaignPass, {}), app.api(sendMailNow, { id, ref, key: 'fit' })]);
  expect(smtp.deliveries.map(({ to }) => to[0]).sort()).toEqual([elin.email, tom.email]);
  expect(app.use(seriesResults).sentFor(id)).toHaveLength(2);
  expect(await app.store.find('email_send', { kind: 'Email series' })).toMatchObject([
    { companyId: 'Comp-1', from: '"Ann" <ann@quill.example>' },
    { companyId: 'Comp-1' },
  ]);

  const due = await app.api(dueMails, {});
  expect(due.ok && due.mails.map(({ name, key }) => `${name} ${key}`).slice(0, 3)).toEqual([
    'Elin Berg ready',
    'Tom Dahl ready',
    'Elin Berg unseen',
  ]);

  await app.store.patch('contact', tom.id, { status: 'Unsubscribed' });
  await app.api(holdMails, { id, ref, key: 'pricing' });
  // While the page has expired its links lead nowhere.
  await app.store.patch('prospect_room', id, { expiresAt: new Date(Date.now() + day).toISOString() });
  later(app, 3.1);
  await app.api(campaignPass, {});
  expect(smtp.deliveries).toHaveLength(2);
  await app.store.patch('prospect_room', id, { expiresAt: '' });
  await app.api(campaignPass, {});
  expect(smtp.deliveries.slice(2).map(({ to }) => to[0])).toEqual([elin.email]);
  expect(seriesOf(app, id).tracks[ofTom]).toMatchObject({ status: 'stopped', stopReason: 'opted out of email' });

  // A late approval doesn't bring all that is overdue at once.
  later(app, 20);
  await app.api(campaignPass, {});
  await app.api(campaignPass, {});
  expect(smtp.deliveries).toHaveLength(4);
  expect(await app.api(sendMailNow, { id, ref, key: 'pricing' })).toMatchObject({ error: 'Approve it in the series first.' });
  expect(await app.api(stopCampaign, { id })).toMatchObject({ campaign: { status: 'stopped' } });
  expect(await app.api(sendMailNow, { id, ref, key: 'pricing' })).toMatchObject({ error: 'That series is not running.' });
});

test('a mail greets by the first name, nobody by their address, and writes the industry as it is written', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const { id, refs } = await publish(app, [
    { ...elin, name: 'Berg, Elin' },
    { ...tom, name: tom.email },
  ]);
  await app.api(startCampaign, { id, industry: 'IT Services' });
  const textOf = (ref = '', key = 'fit'): string => seriesOf(app, id).tracks[ref]!.steps.find((step) => step.key === key)!.text;
  expect(textOf(refs['Berg,'])).toContain('Hi Elin,');
  expect(textOf(refs[tom.email])).toContain('Hello,');
  expect(textOf(refs['Berg,'], 'examples')).toContain('Others in IT services were');
});

test('a name that is put right reaches the mails that wait, and nobody is greeted by their last name', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const jorn = { id: 'Cont-3', name: 'Jorn Moe', email: 'jorn@marsvik.example' };
  await app.store.put('contact', { id: elin.id, email: elin.email, lastName: 'van der Berg' });
  const { id, refs } = await publish(app, [{ ...elin, name: 'van der Berg' }, jorn]);
  await app.api(startCampaign, { id });
  await publish(app, [elin, { ...jorn, name: 'Jørn Moe' }]);
  await app.api(refreshCampaign, { id });
  const greeted = (ref = ''): unknown => [
    seriesOf(app, id).tracks[ref]!.name,
    /^H.*,$/m.exec(seriesOf(app, id).tracks[ref]!.steps[0]!.text)?.[0],
  ];
  expect([greeted(refs['Jorn']), greeted(refs['van'])]).toEqual([
    ['Jørn Moe', 'Hi Jørn,'],
    ['Elin Berg', 'Hello,'],
  ]);
});

test('what a model could not write is written once it can be reached', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const ai = await scriptAi(app, fails.down);
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  const long = { id: 'b1', kind: 'overview', title: 'Overview', body: 'Coldline watches every cold room. '.repeat(10) };
  const answer = await app.api(publishZone, { entityId: 'Comp-1', contacts: [elin], blocks: [long] });
  const id = answer.ok ? answer.id : '';
  await app.api(startCampaign, { id, productName: 'Coldline' });

  const fit = 'Coldline shows what each room costs, so that the budget for next year rests on your own figures.';
  ai.say(({ all }) => (all.includes('[b1]') ? { json: { b1: 'It watches the rooms.' } } : fit));
  await app.api(refreshCampaign, { id });
  const [{ steps } = { steps: [] }] = Object.values(seriesOf(app, id).tracks);
  expect(steps[0]?.text).toContain(fit);
  expect(steps[0]?.text).toContain('Overview: It watches the rooms.');
  const asked = ai.asked.length;
  await app.api(refreshCampaign, { id });
  expect(ai.asked).toHaveLength(asked);
});

test('a mail that was passed over is written once the zone has what it is about', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const { id, refs } = await publish(app, [elin]);
  await app.api(startCampaign, { id, mode: 'auto' });
  const example = (): Partial<Step> => seriesOf(app, id).tracks[refs['Elin'] ?? '']!.steps.find(({ key }) => key === 'examples')!;
  expect(example()).toMatchObject({ status: 'queued', skip: 'There are no customer examples on the zone' });

  const cases = { id: 'b4', kind: 'cases', title: 'Who else', rows: [{ label: 'Isfjord', headline: 'Half the alarms' }] };
  await app.api(publishZone, { entityId: 'Comp-1', title: 'The cold room', contacts: [elin], blocks: [...blocks, cases] });
  await app.api(campaignPass, {});
  expect(example()).toMatchObject({ status: 'queued', skip: '', text: expect.stringContaining('Half the alarms') as string });
});

test('a price that changes on the page changes in the mails that nobody has approved', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const { id, refs } = await publish(app, [elin]);
  const ready = (): Step => seriesOf(app, id).tracks[refs['Elin'] ?? '']!.steps[1]!;
  const dearer = [{ id: 'b2', kind: 'pricing', title: 'Pricing', rows: [{ item: 'Coldline', price: '950' }] }];
  await app.api(startCampaign, { id });
  await app.api(publishZone, { entityId: 'Comp-1', title: 'The cold room', contacts: [elin], blocks: dearer });
  await app.api(campaignPass, {});
  expect(ready()).toMatchObject({ status: 'review', text: expect.stringContaining('Coldline — 950') as string });

  await app.api(startCampaign, { id, mode: 'auto' });
  await publish(app, [elin]);
  later(app, 3.1);
  await app.api(campaignPass, {});
  await app.api(campaignPass, {});
  later(app, 6);
  await app.api(campaignPass, {});
  expect(ready()).toMatchObject({ status: 'sent', text: expect.stringContaining('Coldline — 900') as string });

  // The cloud has the last one since three days before its time.
  const last = (): Step => seriesOf(app, id).tracks[refs['Elin'] ?? '']!.steps[4]!;
  await app.api(startCampaign, { id, mode: 'auto', via: 'relay' });
  later(app, 12.8);
  for (const _ of [1, 2]) await app.api(campaignPass, {});
  expect(last()).toMatchObject({ status: 'handed', text: expect.stringContaining('Coldline — 900') as string });
  await app.api(publishZone, { entityId: 'Comp-1', title: 'The cold room', contacts: [elin], blocks: dearer });
  await app.api(campaignPass, {});
  expect(last()).toMatchObject({ status: 'handed', text: expect.stringContaining('Coldline — 950') as string });
});

test('the cloud sends what it was handed, gives back what is stopped, and a lost answer sends nothing twice', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  const { id, refs } = await publish(app, [elin]);
  const ref = refs['Elin'] ?? '';
  await startAnHourAgo(app, id);
  await app.api(campaignPass, {});
  expect(statuses(app, id, ref).slice(0, 3)).toEqual(['handed', 'handed', 'queued']);
  expect(await app.api(sendMailNow, { id, ref, key: 'fit' })).toMatchObject({
    error: expect.stringContaining('cloud is holding this one') as string,
  });
  await sendQueued(world.cloud);
  await app.api(campaignPass, {});
  expect([statuses(app, id, ref)[0], smtp.deliveries.length]).toEqual(['sent', 1]);
  // A manager counts it among the seller's mails.
  await expect.poll(() => app.store.getAll('journal')).toMatchObject([{ kind: 'email_out', entityRef: { email: elin.email } }]);

  // The server is killed just after the cloud took a mail, before it could note the answer.
  const stored = seriesOf(app, id);
  const [, ready] = stored.tracks[ref]?.steps ?? [];
  Object.assign(ready!, { status: 'queued', handing: 'an earlier run' });
  await app.store.put('zone_campaign', stored);
  await world.restartCloud(async () => {
    await app.api(campaignPass, {});
    expect(seriesOf(app, id)._cancel).toEqual([ready?.cloudId]);
  });
  later(app, 3.2);
  await app.api(campaignPass, {});
  await sendQueued({ ...world.cloud, now: () => Date.now() + 3.3 * day });
  await app.api(campaignPass, {});
  expect([statuses(app, id, ref)[1], smtp.deliveries.length, seriesOf(app, id)._cancel]).toEqual(['sent', 2, []]);

  later(app, 5.9);
  await app.api(campaignPass, {});
  await app.api(stopCampaign, { id });
  await sendQueued({ ...world.cloud, now: () => Date.now() + 90 * day });
  later(app, 90);
  await app.api(campaignPass, {});
  expect(smtp.deliveries).toHaveLength(2);
});

test('without a connection the mails for the relay wait, and go once it is back', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  const { id, refs } = await publish(app);
  await app.api(startCampaign, { id, mode: 'auto', via: 'relay' });
  await world.restartCloud(() => app.api(campaignPass, {}));
  const first = (ref = ''): Step => seriesOf(app, id).tracks[ref]!.steps[0]!;
  expect([first(refs['Elin']).status, first(refs['Tom']).status]).toEqual(['queued', 'queued']);
  await app.api(campaignPass, {});
  expect(first(refs['Tom'])).toMatchObject({ status: 'handed' });
  expect(first(refs['Tom']).error).toBeUndefined();
  await sendQueued(world.cloud);
  expect(smtp.deliveries.map(({ to }) => to[0]).sort()).toEqual([elin.email, tom.email]);
});

test('what was due when a backup was put back is not sent again by itself', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const { id, refs } = await publish(app, [elin]);
  await app.api(startCampaign, { id, mode: 'auto' });
  Object.assign(app.store, { restoredAt: Date.now() });
  await app.api(campaignPass, {});
  expect([statuses(app, id, refs['Elin']).slice(0, 2), world.smtp.deliveries.length]).toEqual([['held', 'queued'], 0]);
  later(app, 5);
  await app.api(campaignPass, {});
  expect(world.smtp.deliveries).toHaveLength(1);
});

test('a series that is set up again where the earlier one is gone sends nobody a mail that they had', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  const { id, refs } = await publish(app, [elin]);
  await app.api(startCampaign, { id, mode: 'auto' });
  await app.api(campaignPass, {});
  // A new computer gets the zone and the mails on file, and not the series.
  await app.store.remove('zone_campaign', campaignId(id));
  await app.api(startCampaign, { id, mode: 'auto' });
  await app.api(campaignPass, {});
  expect([statuses(app, id, refs['Elin']).slice(0, 2), smtp.deliveries.length]).toEqual([['sent', 'queued'], 1]);
  later(app, 3.1);
  await app.api(campaignPass, {});
  expect(smtp.deliveries).toHaveLength(2);
});

test('a reader who is erased gets nothing more, also of what the cloud held for them', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  await app.store.put('contact', { ...elin, firstName: 'Elin' });
  const { id, refs } = await publish(app, [elin]);
  await app.api(startCampaign, { id, mode: 'auto', via: 'relay' });
  await app.api(campaignPass, {});
  expect(statuses(app, id, refs['Elin'])[0]).toBe('handed');
  expect(await app.api(erasePerson, { id: elin.id, confirm: 'ERASE' })).toMatchObject({ ok: true });
  await expect.poll(() => world.cloud.db.prepare("SELECT count(*) FROM queued_mails WHERE status = 'waiting'").pluck().get()).toBe(0);
  await sendQueued({ ...world.cloud, now: () => Date.now() + 90 * day });
  expect(smtp.deliveries).toHaveLength(0);
});

test('a server that is killed while it sends sends each mail once', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  const { id, refs } = await publish(app, [elin]);
  const ref = refs['Elin'] ?? '';
  await app.api(startCampaign, { id });
  // The one was about to leave, and of the other nobody knows whether it has.
  const stored = seriesOf(app, id);
  const claim = { at: new Date().toISOString(), run: 'an earlier run' };
  const [fit, ready] = stored.tracks[ref]?.steps ?? [];
  Object.assign(fit!, { status: 'approved', claim });
  Object.assign(ready!, { status: 'approved', claim: { ...claim, leaving: true, to: elin.email, messageId: '<1@quill.example>' } });
  await app.store.put('zone_campaign', stored);
  later(app, 5);
  for (const _ of [1, 2]) await app.api(campaignPass, {});
  expect([statuses(app, id, ref).slice(0, 2), smtp.deliveries.length]).toEqual([['sent', 'error'], 1]);
});

test('the owner’s words stay, what they approved is read again when it changes, and newcomers wait for a yes', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const { id, refs } = await publish(app, [elin]);
  const ref = refs['Elin'] ?? '';
  await app.api(startCampaign, { id });
  const mail = {
    id,
    ref,
    key: 'ready',
    subject: 'Mine',
    html: '<p onclick="x()">My own words about the <a href="https://quill.example/cold">cold room</a>.</p>',
  };
  expect(await app.api(editMail, { ...mail, html: 'Too short' })).toMatchObject({
    error: 'An email needs a subject and something to say.',
  });
  expect(await app.api(editMail, mail)).toMatchObject({ ok: true });
  await app.api(approveMails, { id, all: true });
  await publish(app, [elin, tom]);
  await app.api(startCampaign, { id, refs: [ref], productName: 'Coldline' });
  expect(await app.api(campaignPreview, mail)).toMatchObject({
    subject: 'Mine',
    html: expect.stringMatching(/^<p>My own words about the <a .*cold room/),
    status: 'approved',
  });
  expect(seriesOf(app, id).tracks[ref]?.steps.find(({ key }) => key === mail.key)?.text).toBe(
    'My own words about the cold room (https://quill.example/cold).',
  );
  expect(statuses(app, id, ref)[0]).toBe('review');
  expect(await app.api(uneditMail, mail)).toMatchObject({ ok: true });
  expect(await app.api(uneditMail, mail)).toMatchObject({ error: 'not found' });
  expect(await app.api(campaignPreview, mail)).toMatchObject({ subject: 'What is ready for Marsvik Seafood', status: 'review' });

  await app.api(startCampaign, { id, refs: [ref], mode: 'auto' });
  const mia = { id: 'Cont-3', name: 'Mia Holm', email: 'mia@marsvik.example', jobTitle: '' };
  const third = (await publish(app, [elin, tom, mia])).refs;
  await app.api(campaignPass, {});
  expect([statuses(app, id, third['Mia']), statuses(app, id, third['Tom'])]).toEqual([Array(5).fill('review'), []]);
  expect(await app.api(openSignals, {})).toMatchObject({ signals: [{ kind: 'joined', name: 'Mia Holm', zone: 'The cold room' }] });
  await app.api(holdMails, { id, all: true });
  await app.api(unholdMails, { id, all: true });
  expect([statuses(app, id, third['Mia'])[1], statuses(app, id, ref)[1]]).toEqual(['review', 'queued']);

  await app.api(unpublishZone, { id });
  expect(await app.api(startCampaign, { id })).toMatchObject({ error: 'A campaign runs on a published customer zone.' });
  const status = async (path: string, body?: string): Promise<unknown> => {
    const answer = await app.request(`/api/room/campaign/${path}`, body ? { method: 'POST', body } : {});
    return [answer.status, ((await answer.json()) as { error: string }).error];
  };
  expect(await Promise.all([status('setup'), status('tick'), status('refresh', '{"id":"x"}')])).toEqual([
    [400, 'which zone?'],
    [404, 'not found'],
    [404, 'no campaign on this zone'],
  ]);
});

test('who had no address when the series began joins it once they have one', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const { id } = await publish(app, [elin, { ...tom, email: '' }]);
  await app.api(startCampaign, { id });
  const { refs } = await publish(app, [elin, tom]);
  await app.api(campaignPass, {});
  expect(statuses(app, id, refs['Tom'])).toEqual(Array(5).fill('review'));
});

test('whose mail came back gets the rest of the series once their address is put right', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  await app.store.put('contact', { ...elin, firstName: 'Elin' });
  const { id, refs } = await publish(app, [elin]);
  const track = (): unknown => seriesOf(app, id).tracks[refs['Elin'] ?? ''];
  await app.api(startCampaign, { id, mode: 'auto' });
  await app.store.patch('contact', elin.id, { status: 'Undeliverable' });
  await app.api(campaignPass, {});
  expect(track()).toMatchObject({ status: 'stopped', stopReason: 'their email came back' });
  await app.store.patch('contact', elin.id, { email: 'e.berg@marsvik.example', status: 'Active' });
  await expect.poll(() => Object.values(app.store.get('prospect_room', id)!.content!.viewers!)[0]?.email).toBe('e.berg@marsvik.example');
  await app.api(campaignPass, {});
  expect(smtp.deliveries.map(({ to }) => to[0])).toEqual(['e.berg@marsvik.example']);
});

test('mails that wait follow the zone to its new name, and a reader to a new address', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  const { id, refs } = await publish(app, [elin]);
  const ref = refs['Elin'] ?? '';
  await app.api(startCampaign, { id });
  await app.api(approveMails, { id, all: true });
  const named = await app.api(claimName, { kind: 'zone', id, name: 'cold-room' });
  expect(named).toMatchObject({ ok: true });
  const links = (): string[] => seriesOf(app, id).tracks[ref]!.steps.map(({ html }) => /\/go\/[\w-]+\?p=/.exec(html)?.[0] ?? '');
  await expect.poll(links).toEqual(Array.from({ length: 5 }, () => '/go/cold-room?p='));
  expect(statuses(app, id, ref)).toContain('approved');
  const zone = app.store.get('prospect_room', id)!;
  const viewers = { ...zone.content!.viewers, [ref]: { ...zone.content!.viewers![ref], email: 'elin@north.example' } };
  await app.store.patch('prospect_room', id, { content: { ...zone.content, viewers } });
  await app.api(campaignPass, {});
  expect(smtp.deliveries.map(({ to }) => to[0])).toEqual(['elin@north.example']);
});

test('who answered hears nothing more by itself, and who is on the zone twice, or again, gets each mail once', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  const { id, refs } = await publish(app, [elin, { ...elin, id: 'Cont-9', name: 'E. Berg' }, tom]);
  const ref = refs['Elin'] ?? '';
  await app.api(startCampaign, { id, mode: 'auto' });
  await app.api(campaignPass, {});
  expect(smtp.deliveries.map(({ to }) => to[0]).sort()).toEqual([elin.email, tom.email]);

  const answer = { addr: elin.email, contactEmail: elin.email, subject: 'Re: A page for you', dir: 'in' } as const;
  await app.store.put('email', { ...answer, id: 'm1', date: new Date().toISOString(), subject: 'Automatic reply: A page for you' });
  await app.api(campaignPass, {});
  expect(statuses(app, id, ref)[1]).toBe('queued');
  await app.store.put('email', { ...answer, id: 'm2', date: new Date().toISOString() });
  later(app, 3.1);
  await app.api(campaignPass, {});
  expect(smtp.deliveries.slice(2).map(({ to }) => to[0])).toEqual([tom.email]);
  expect(seriesOf(app, id).tracks[ref]!.steps[1]).toMatchObject({ status: 'held', heldWhy: 'They have answered' });
  await app.api(unholdMails, { id, ref, key: 'ready' });
  await app.api(campaignPass, {});
  expect(smtp.deliveries.slice(3).map(({ to }) => to[0])).toEqual([elin.email]);

  // Nobody whom the owner took off comes back by a change of the choices, and what was put away writes to nobody.
  await app.api(stopCampaign, { id, ref });
  expect(await app.api(campaignSetup, { id })).toMatchObject({ people: [{ name: 'Elin Berg', on: false }, { on: true }] });
  await app.store.patch('prospect_room', id, { archivedAt: new Date().toISOString() });
  later(app, 12);
  await app.api(campaignPass, {});
  expect(smtp.deliveries).toHaveLength(4);
  await app.store.patch('prospect_room', id, { archivedAt: '' });

  await publish(app, [tom]);
  await app.api(campaignPass, {});
  const back = (await publish(app, [tom, elin])).refs['Elin'] ?? '';
  await app.api(campaignPass, {});
  expect([back === ref, statuses(app, id, back).slice(0, 2), statuses(app, id, ref)]).toEqual([false, ['sent', 'sent'], []]);
});

test.each(['lost', 'won'])('once the last open deal is %s, the rest of the series waits for the owner', async (outcome) => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  const { id, refs } = await publish(app, [elin]);
  const ref = refs['Elin'] ?? '';
  const companyId = app.store.get('prospect_room', id)?.entityId ?? '';
  for (const deal of ['Deal-1', 'Deal-2']) await app.store.put('opportunity', { id: deal, name: deal, companyId, stage: 'Proposal' });
  await app.store.put('opportunity', { id: 'Deal-0', name: 'Of old', companyId, stage: 'Closed Won', closeDate: '2020-02-03' });
  await app.api(startCampaign, { id, mode: 'auto' });
  await app.api(campaignPass, {});
  const close = (deal: string): Promise<unknown> => app.store.patch('opportunity', deal, { stage: `Closed ${outcome}` });
  await close('Deal-1');
  await app.api(campaignPass, {});
  expect(statuses(app, id, ref)[1]).toBe('queued');
  await close('Deal-2');
  later(app, 3.1);
  await app.api(campaignPass, {});
  expect(smtp.deliveries).toHaveLength(1);
  expect(seriesOf(app, id).tracks[ref]!.steps[1]).toMatchObject({ status: 'held', heldWhy: `Their deal was ${outcome}` });
  await app.api(unholdMails, { id, ref, key: 'ready' });
  // An old deal that is edited was not closed by that.
  await app.store.patch('opportunity', 'Deal-0', { name: 'The first' });
  await app.api(campaignPass, {});
  expect(smtp.deliveries).toHaveLength(2);
});

test('what was to go by itself is read first once the owner wants that, also what the cloud held, and late mails keep their distance', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  const { id, refs } = await publish(app, [elin]);
  const ref = refs['Elin'] ?? '';
  await startAnHourAgo(app, id);
  await app.api(campaignPass, {});
  expect(statuses(app, id, ref).slice(0, 2)).toEqual(['handed', 'handed']);
  await app.api(startCampaign, { id, mode: 'approve', via: 'own' });
  await sendQueued({ ...world.cloud, now: () => Date.now() + 9 * day });
  expect([statuses(app, id, ref), smtp.deliveries.length]).toEqual([Array(5).fill('review'), 0]);

  later(app, 12);
  await app.api(approveMails, { id, all: true });
  await app.api(campaignPass, {});
  later(app, 13.2);
  await app.api(campaignPass, {});
  expect(smtp.deliveries).toHaveLength(1);
  later(app, 15);
  await app.api(campaignPass, {});
  expect(smtp.deliveries).toHaveLength(2);
});

test('a mailbox that refuses the sign-in is asked once a pass, and the series says why its mails wait', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  const { id, refs } = await publish(app);
  const ref = refs['Elin'] ?? '';
  await app.saveConfig({ gmailAppPassword: 'wrong' });
  await app.api(startCampaign, { id });
  await app.api(approveMails, { id, all: true });
  expect(await app.api(campaignPass, {})).toMatchObject({ sent: 0, failed: 1 });
  expect(seriesOf(app, id).tracks[ref]!.steps[0]).toMatchObject({ status: 'approved', error: expect.stringMatching(/./) as string });
  await app.saveConfig({ gmailAppPassword: 'right' });
  await app.api(campaignPass, {});
  expect(smtp.deliveries).toHaveLength(2);
  expect(seriesOf(app, id).tracks[ref]!.steps[0]?.error).toBeUndefined();
});
