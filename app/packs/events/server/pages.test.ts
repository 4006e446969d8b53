import { expect, onTestFinished, test, vi } from 'vitest';
import { retries, retryEveryMs } from '#core/server/retries.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { leadNews } from '#book/leads/shared/news.ts';
import { queueWorker } from '#outreach/sequences/server/door.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { attendeeList } from '../shared/attendee-list.ts';
import type { EventRecord } from '../shared/event.ts';
import type { GuestOperations } from '../shared/function.ts';
import {
  cancelRegistration,
  deleteEventPage,
  eventOfPerson,
  eventRegistrants,
  eventRooms,
  expectedEvents,
  promoteGuest,
  publishEvent,
  pullRegistrations,
  resetViews,
  tellGuests,
  tellOfEnd,
  unpublishEvent,
  waitlistAdd,
} from '../shared/routes.ts';
import { _eventsUnifyMigrate } from './records.ts';

const events = tableName('marketing_event');
const dinner = { id: 'dinner', name: 'Harbor dinner', date: '2030-03-10', time: '5:00 PM ET', location: 'Pier 3', capacity: '2 seats' };
const ok = expect.objectContaining({ ok: true }) as object;

async function start() {
  const world = await startWorld(features, ['ann@quill.example', 'ben@oak.example']);
  const [ann, ben] = world.installs;
  await ann.store.put(events, { ...dinner, capacity: '3 seats' });
  // Entered by hand, and no less a guest.
  await ann.store.put('lead', { id: 'own', name: 'Bo', eventId: 'dinner', status: 'registered' });
  const published = await ann.api(publishEvent, { recordId: 'dinner' });
  if (!published.ok) throw new Error(published.error);
  const eventToken = published.room.token ?? '';
  const guest = <Op extends keyof GuestOperations>(op: Op, sent: Partial<GuestOperations[Op][0]>): Promise<Record<string, unknown>> =>
    world.post(`/events/${op}`, { eventToken, ...sent });
  return {
    world,
    ann,
    ben,
    published,
    eventToken,
    guest,
    register: (name: string, more: object = {}) =>
      guest('register', { name, email: `${name.toLowerCase()}@fir.example`, company: 'Fir', answers: {}, ref: '', ...more }),
    /** The last mail to a guest, and the calendar file in it. */
    mailTo(name: string): { words: string; calendar: string } {
      const found = world.smtp.deliveries.findLast(({ to }) => to.includes(`${name}@fir.example`));
      const words = String(found?.source ?? '').replaceAll('=\r\n', '');
      const [, file = ''] = /filename=\w+\.ics\r\n\r\n([\s\S]+?)-{4}/.exec(words) ?? [];
      return { words, calendar: String(Buffer.from(file, 'base64')) };
    },
  };
}

test('guests register through a host’s link; the last seat goes to one of two, and each becomes one lead', async () => {
  const { world, ann, eventToken, register, guest, mailTo, published } = await start();
  await using _ = world;
  expect(published.url).toBe(`${world.cloud.address}/e/${eventToken}`);
  await guest('view', { ref: 'Cont-1' });
  expect(await register('Cy', { ref: 'Cont-1' })).toMatchObject({ ok: true, status: 'registered', mailed: true });
  expect(mailTo('cy').calendar).toMatch(/METHOD:REQUEST[\s\S]*DTSTART:20300310T210000Z/);
  const last = await Promise.all([register('Dee'), register('Eli')]);
  expect(last.map(({ status }) => status).toSorted()).toEqual(['registered', 'waitlist']);

  const [first, second] = await Promise.all([ann.api(pullRegistrations, {}), ann.api(pullRegistrations, {})]);
  expect([first, second]).toMatchObject([{ imported: 3, total: 3 }, { imported: 3 }]);
  const guests = await ann.api(eventRegistrants, { recordId: 'dinner' });
  expect(guests).toMatchObject({
    registrants: [{ name: 'Bo' }, { name: 'Cy', ref: 'Cont-1', source: 'event' }, {}],
    waitlist: [{}],
    unregistered: [],
  });
  const [waits] = guests.ok ? guests.waitlist : [];
  expect(await ann.api(eventOfPerson, { id: String(waits?.id) })).toMatchObject({ event: { id: 'dinner', state: 'waitlist' } });
  expect(await ann.api(eventRooms, {})).toMatchObject({ rooms: [{ views: 1, viewsByRef: { 'Cont-1': 1 }, regCount: 3, capacity: 3 }] });
  // One that brings nothing writes nothing; what others do with the new leads may still be going on.
  const versions = (): number[] => [ann.store.tableVersion('lead'), ann.config.version()];
  const writesNothing = async (): Promise<boolean> => {
    const before = versions();
    expect(await ann.api(pullRegistrations, {})).toEqual({ ok: true, imported: 0, unregistered: 0, total: 3 });
    return String(versions()) === String(before);
  };
  await expect.poll(writesNothing).toBe(true);

  expect(await ann.api(resetViews, { recordId: 'dinner' })).toEqual({ ok: true, was: 1 });
  await guest('view', {});
  await ann.api(publishEvent, { recordId: 'dinner' });
  await ann.api(pullRegistrations, {});
  expect(await ann.api(eventRooms, {})).toMatchObject({ rooms: [{ views: 1, viewsByRef: {}, viewsRaw: 2 }] });
});

test('a page’s views of today begin at the host’s midnight', async () => {
  vi.stubEnv('TZ', 'Pacific/Auckland');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { world, ann, eventToken, guest } = await start();
  await using _ = world;
  await guest('view', {});
  const midnight = new Date().setHours(0, 0, 0, 0);
  const view = world.cloud.db.prepare('INSERT INTO event_views VALUES (?, ?, ?, 1)');
  for (const hours of [-1, -2, -25]) view.run(eventToken, String(hours), new Date(midnight + hours * 3_600_000).toISOString().slice(0, 13));
  await ann.api(pullRegistrations, {});
  expect(await ann.api(eventRooms, {})).toMatchObject({ rooms: [{ views: 4, viewsToday: 1, viewsYday: 2, views7: 4 }] });
});

test('a guest who sends the form again adds to what they answered, and what they leave empty stays', async () => {
  const { world, ann, register, mailTo } = await start();
  await using _ = world;
  const fields = ['diet', 'company_of'].map((key) => ({ key, label: key, type: 'text', required: false }));
  await ann.store.patch(events, 'dinner', { pageForm: { fields } } as object);
  await ann.api(publishEvent, { recordId: 'dinner' });
  await ann.store.put('company', { id: 'fir', companyName: 'Fir & Sons' });
  await ann.store.put('contact', { id: 'cy', firstName: 'Cy', email: 'cy@fir.example', companyId: 'fir' });
  // The first answer was lost on the way.
  for (const _again of [1, 2]) await register('Cy', { name: 'fir, cy 🌸', answers: { company_of: 'Ruth' }, company: '' });
  expect(world.smtp.deliveries.filter(({ to }) => to.includes('cy@fir.example'))).toHaveLength(1);
  expect(mailTo('cy').words).toMatch(/\nHi Cy,/);
  await ann.api(pullRegistrations, {});
  await register('Cy', { answers: { diet: 'No nuts', company_of: '' } });
  expect(await ann.api(pullRegistrations, {})).toMatchObject({ imported: 0, total: 1 });
  expect(await ann.store.find('lead', { email: 'cy@fir.example' })).toMatchObject([
    { answers: { diet: 'No nuts', company_of: 'Ruth' }, company: 'Fir & Sons' },
  ]);
  // A couple with one address: the host sees whom else to expect.
  for (const name of ['Flo', 'Cy Fir', 'Gil']) await register(name, { email: 'cy@fir.example' });
  await ann.api(pullRegistrations, {});
  const list = await ann.api(attendeeList, { recordId: 'dinner' });
  expect(list).toMatchObject({ headings: expect.arrayContaining(['Also with this address']) as string[] });
  expect(list.ok && list.rows.map((row) => row.at(-1))).toContain('Flo, Gil');
  // Whom the host notes down by phone is not told of a full event while a seat is free.
  await ann.api(waitlistAdd, { recordId: 'dinner', name: 'Gus', email: 'gus@fir.example', company: '', notify: true });
  expect(mailTo('gus').words).toMatch(/\nYou are number 1 on the waiting list/);
});

test('an event that was saved in the older table keeps its page and mails when it moves; who signs in at the door has come', async () => {
  const { world, ann, guest } = await start();
  await using _ = world;
  await ann.store.put(events, { ...dinner, id: 'open', walkIn: true });
  const published = await ann.api(publishEvent, { recordId: 'open' });
  if (!published.ok) throw new Error(published.error);
  // Nobody is asked to save a seat where none is given out.
  const invites = (await ann.store.find('followup', { eventId: 'open' })).filter(({ name = '' }) => name.includes('Invite'));
  expect(invites.map(({ body = '' }) => [body.includes('Come by any time'), /\bseats?\b/i.test(body)])).toEqual([
    [true, false],
    [true, false],
  ]);
  // “It was good to have you at Open house — 1 Elm” is no sentence.
  const afterwards = (await ann.store.find('followup', { eventId: 'open' })).filter(({ name = '' }) => /Thank you|Follow-up/.test(name));
  expect(afterwards.map(({ body = '' }) => new RegExp(`(?:at|hope) ${dinner.name}`).test(body))).toEqual([false, false]);
  await ann.store.put(tableName('event'), ann.store.get(events, 'open')!);
  await ann.store.remove(events, 'open');
  await _eventsUnifyMigrate(ann);
  const { eventToken = '', followupSeqId = '' } = (ann.store.get(events, 'open') ?? {}) as EventRecord;
  expect(await guest('register', { eventToken, name: 'Cy', email: 'cy@fir.example', company: '', answers: {}, ref: '' })).toEqual(ok);
  await ann.api(pullRegistrations, {});
  expect(await ann.store.find('lead', { eventId: 'open' })).toMatchObject([{ name: 'Cy', walkIn: true, attended: true }]);
  expect(ann.store.get('sequence', followupSeqId)).not.toBeNull();
  expect(ann.loadConfig().eventRooms).toMatchObject([{}, { eventId: 'open' }]);
});

test('guests of a deleted page keep their seats on the next one, and registering again makes no second guest', async () => {
  const { world, ann, published, register, guest } = await start();
  await using _ = world;
  await register('Cy');
  await register('Dee');
  await ann.api(pullRegistrations, {});
  await ann.api(deleteEventPage, { id: published.room.id });
  const again = await ann.api(publishEvent, { recordId: 'dinner' });
  const eventToken = (again.ok && again.room.token) || '';
  const links = (await ann.store.find('followup', { eventId: 'dinner' })).flatMap(({ body = '' }) => body.match(/\/e\/\w+/g) ?? []);
  expect(new Set(links)).toEqual(new Set([`/e/${eventToken}`]));
  const sent = { eventToken, company: '', answers: {}, ref: '' };
  expect(await guest('register', { ...sent, name: 'Eli', email: 'eli@fir.example' })).toMatchObject({ status: 'waitlist' });
  expect(await guest('register', { ...sent, name: 'Cy', email: 'cy@fir.example' })).toMatchObject({ ok: true });
  // Whom the host had entered, and who shares an address with the guest.
  await ann.store.put('lead', { id: 'flo', name: 'Flo Oak', email: 'oak@home.example', eventId: 'dinner', status: 'registered' });
  await guest('register', { ...sent, name: 'Gil Oak', email: 'oak@home.example' });
  await ann.api(pullRegistrations, {});
  expect(await ann.store.find('lead', { email: 'cy@fir.example' })).toHaveLength(1);
  expect(await ann.store.find('lead', { email: 'oak@home.example' })).toMatchObject([{ name: 'Flo Oak' }, { name: 'Gil Oak' }]);
});

test('who was given a seat by hand keeps it when they register on the full page, and gets the reminders', async () => {
  const { world, ann, register, mailTo } = await start();
  await using _ = world;
  await ann.store.patch('lead', 'own', { email: 'Bo@Fir.example' });
  await register('Cy');
  await register('Dee');
  expect(await register('Bo')).toMatchObject({ status: 'waitlist' });
  await ann.api(pullRegistrations, {});
  const guests = await ann.api(eventRegistrants, { recordId: 'dinner' });
  expect(guests).toMatchObject({ registrants: [{}, {}, {}], waitlist: [] });
  expect(mailTo('bo').words).toMatch(/Subject: .*registered/i);
  expect((await ann.store.find('scheduled_email', { contactId: 'own', status: 'pending' })).map(({ stepNum }) => stepNum)).toEqual([
    2, 3, 4,
  ]);
});

test('a seat that is given up in a list goes to those who wait, before whoever registers next, and without a mail', async () => {
  const { world, ann, eventToken, register, guest } = await start();
  await using _ = world;
  await register('Cy');
  await register('Dee');
  await ann.api(pullRegistrations, {});
  const next = { eventToken, name: 'Eli', email: 'eli@fir.example', company: '', answers: {}, ref: '' };
  for (const _again of [1, 2]) expect(await guest('register', next)).toMatchObject({ status: 'waitlist', mailed: true });
  expect(world.smtp.deliveries.filter(({ to }) => to.includes(next.email))).toHaveLength(1);
  const [cy] = await ann.store.find('lead', { email: 'cy@fir.example' });
  const mails = world.smtp.deliveries.length;
  await ann.store.patch('lead', cy!.id, { status: 'unregistered' });
  const figures = async (): Promise<unknown> => {
    await ann.api(pullRegistrations, {});
    return ann.loadConfig().eventRooms?.[0]?.regCount;
  };
  expect(await figures()).toBe(3);
  await expect.poll(figures).toBe(2);
  expect(world.smtp.deliveries).toHaveLength(mails);
  expect(await register('Fay')).toMatchObject({ status: 'waitlist', position: 2 });
  const [eli] = await ann.store.find('lead', { email: next.email });
  // A seat that is given in a list is taken on the page, so that nobody else gets it.
  await ann.store.patch('lead', eli!.id, { status: 'registered' });
  await expect.poll(figures).toBe(3);
  expect(world.smtp.deliveries.filter(({ to }) => to.includes(next.email))).toHaveLength(1);
  // Like all who come they are reminded of the event.
  const reminders = await ann.store.find('scheduled_email', { contactId: eli!.id, status: 'pending' });
  expect(reminders.map(({ anchor }) => anchor)).toEqual(['event_week_before', 'event_day_before', 'event_day_of']);
  await ann.store.patch('lead', eli!.id, { status: 'unregistered' });
  await expect.poll(figures).toBe(2);
  expect(await guest('register', next)).toMatchObject({ status: 'waitlist', position: 2 });
  await ann.api(pullRegistrations, {});
  expect(await ann.api(eventRegistrants, { recordId: 'dinner' })).toMatchObject({ waitlist: [{ name: 'Fay' }, { name: 'Eli' }] });
  expect(await ann.api(promoteGuest, { leadId: eli!.id, over: false })).toMatchObject({ ok: true, confirmed: true, over: false });
});

test('a guest who cancels gets the same calendar entry taken off, and a deleted lead never returns', async () => {
  const { world, ann, eventToken, register, guest, mailTo } = await start();
  await using _ = world;
  await register('Cy');
  await register('Dee');
  const uid = /UID:(\S+)/.exec(mailTo('cy').calendar)?.[1];
  const [, id = '', key = ''] = /cancel=3D([0-9a-f]+)&key=3D([0-9a-f]+)/.exec(mailTo('cy').words) ?? [];
  expect(await guest('cancel', { id, key: 'guessed' })).toMatchObject({ ok: false });
  await ann.api(pullRegistrations, {});
  expect(await ann.api(leadNews, { since: '' })).toMatchObject({ items: [{ kind: 'event' }, { kind: 'event' }] });
  expect(await guest('cancel', { id, key })).toEqual({ ok: true });
  expect(uid).toMatch(/@events\.zovira\.app$/);
  expect([mailTo('cy').calendar.includes('METHOD:CANCEL'), /UID:(\S+)/.exec(mailTo('cy').calendar)?.[1]]).toEqual([true, uid]);
  expect(await ann.api(pullRegistrations, {})).toMatchObject({ imported: 0, unregistered: 1 });
  // Who comes after all has it on their calendar again, which takes nothing older than the cancellation.
  const sequence = (): number => Number(/SEQUENCE:(\d+)/.exec(mailTo('cy').calendar)?.[1]);
  const cancelled = sequence();
  await register('Cy');
  expect([mailTo('cy').calendar.includes('METHOD:REQUEST'), sequence()]).toEqual([true, cancelled + 1]);
  await ann.api(pullRegistrations, {});
  const [cy] = await ann.store.find('lead', { email: 'cy@fir.example' });
  await ann.api(cancelRegistration, { leadId: cy!.id });
  expect([mailTo('cy').calendar.includes('METHOD:CANCEL'), sequence()]).toEqual([true, cancelled + 2]);

  const [dee] = await ann.store.find('lead', { email: 'dee@fir.example' });
  await ann.store.remove('lead', dee!.id);
  await expect.poll(() => ann.store.count('lead_tombstone')).toBe(1);
  await ann.saveConfig(({ eventRooms: rooms = [] }) => ({ eventRooms: rooms.map((room) => ({ ...room, regsCursor: 0 })) }));
  expect(await ann.api(pullRegistrations, {})).toMatchObject({ imported: 0, total: 1 });
  expect(await ann.store.find('lead', { source: 'event' })).toMatchObject([{ name: 'Cy', status: 'unregistered', registered: false }]);
  expect(eventToken).toMatch(/^[0-9a-f]{32}$/);
});

test('what a list says of a guest gives them no seat unless it says so, and a host’s own word keeps its confirmation', async () => {
  const { world, ann, published, register } = await start();
  await using _ = world;
  await register('Cy');
  await register('Dee');
  await ann.api(pullRegistrations, {});
  const leads = await ann.store.find('lead', { eventId: 'dinner' });
  const [cy, dee] = ['Cy', 'Dee'].map((guest) => leads.find(({ name }) => name === guest)!.id) as [string, string];
  const stepsFor = async (contactId: string): Promise<unknown[]> =>
    (await ann.store.find('scheduled_email', { contactId, status: 'pending' })).map(({ stepNum }) => stepNum);
  expect(await ann.api(cancelRegistration, { leadId: cy })).toMatchObject({ ok: true });
  // They are not coming, and are a lead like any other.
  await ann.store.patch('lead', cy, { status: 'Qualified' });
  await ann.store.patch('lead', dee, { status: 'unregistered' });
  const seats = async (): Promise<unknown> => {
    await ann.api(pullRegistrations, {});
    return ann.loadConfig().eventRooms?.[0]?.regCount;
  };
  await expect.poll(seats).toBe(1);
  expect(await stepsFor(cy)).toEqual([]);

  await ann.api(deleteEventPage, { id: published.room.id });
  expect(await ann.api(promoteGuest, { leadId: dee, over: true })).toMatchObject({ ok: true });
  expect(await stepsFor(dee)).toEqual([1, 2, 3, 4]);
  await ann.store.patch('lead', cy, { status: 'unregistered' });
  await ann.store.patch('lead', cy, { status: 'registered' });
  await expect.poll(() => stepsFor(cy)).toEqual([2, 3, 4]);
  expect(await stepsFor(dee)).toEqual([1, 2, 3, 4]);
});

test('who registers again after their lead was deleted has a seat, also where the app has yet to tell the page', async () => {
  const { world, ann, register } = await start();
  await using _ = world;
  await register('Cy');
  await ann.api(pullRegistrations, {});
  const [before] = await ann.store.find('lead', { email: 'cy@fir.example' });
  await ann.store.remove('lead', before!.id);
  await expect.poll(() => ann.store.count('lead_tombstone')).toBe(1);
  expect(await register('Cy')).toMatchObject({ status: 'registered' });
  expect(await ann.api(pullRegistrations, {})).toMatchObject({ imported: 1, total: 1 });
  expect(await ann.store.find('lead', { email: 'cy@fir.example' })).toMatchObject([{ name: 'Cy', registered: true }]);
  expect(await ann.api(pullRegistrations, {})).toMatchObject({ imported: 0, total: 1 });

  // Who waits keeps their place.
  for (const name of ['Dee', 'Eli', 'Fay']) await register(name);
  await ann.api(pullRegistrations, {});
  const [waits] = await ann.store.find('lead', { email: 'eli@fir.example' });
  await ann.store.remove('lead', waits!.id);
  await expect.poll(() => ann.store.count('lead_tombstone')).toBe(2);
  expect(await register('Eli')).toMatchObject({ status: 'waitlist', position: 1 });
  expect(await ann.api(pullRegistrations, {})).toMatchObject({ imported: 1 });
});

test('who registers again while the app can’t tell the page that their seat was given up keeps it', async () => {
  const { world, ann, register } = await start();
  await using _ = world;
  await register('Cy');
  await ann.api(pullRegistrations, {});
  const state = async (): Promise<unknown> => (await ann.store.find('lead', { email: 'cy@fir.example' }))[0]?.status;
  const [cy] = await ann.store.find('lead', { email: 'cy@fir.example' });
  const { fetch } = ann;
  ann.fetch = () => Promise.reject(new Error('No connection'));
  await ann.store.patch('lead', cy!.id, { status: 'unregistered' });
  await expect.poll(() => ann.store.count('retry')).toBe(1);
  ann.fetch = fetch;
  await register('Cy');
  const now = ann.now();
  ann.now = () => now + 2 * retryEveryMs;
  await ann.use(retries).tryDue();
  await ann.api(pullRegistrations, {});
  expect(await state()).toBe('registered');
});

test('a page that was taken down is gone for all but its guests, who can still cancel', async () => {
  const { world, ann, published, register, mailTo } = await start();
  await using _ = world;
  await register('Cy');
  const [link = ''] = /\?cancel=3D[0-9a-f]+&key=3D[0-9a-f]+/.exec(mailTo('cy').words) ?? [];
  expect(await ann.api(unpublishEvent, { id: published.room.id })).toEqual(ok);
  const isGone = async (query: string): Promise<boolean> => (await fetch(published.url + query)).status === 404;
  const own = link.replaceAll('=3D', '=');
  expect([await isGone(''), await isGone(own), await isGone(own.replace(/key=.*/, 'key=guessed'))]).toEqual([true, false, true]);
});

test('only its owner may ask about a page, and what the service has not confirmed is asked for again', async () => {
  const { world, ann, ben, eventToken, register, guest, published } = await start();
  await using _ = world;
  await register('Cy');
  const { userEmail: email, appToken: token } = ben.loadConfig();
  const asBen = (op: string, more: object): Promise<object> => world.post(`/events/${op}`, { email, token, eventToken, ...more });
  expect(await asBen('regsPull', { pages: { [eventToken]: { since: 0, held: 0 } } })).toMatchObject({ registrations: [], total: 0 });
  for (const op of ['takeDown', 'delete', 'nameClaim'])
    expect(await asBen(op, { name: 'mine', kind: 'event', target: eventToken })).not.toEqual(ok);

  const { id } = published.room;
  const { inviteSeqId = '' } = ann.store.get(events, 'dinner') as EventRecord;
  const invite = { id: 'invite', sequenceId: inviteSeqId, contactId: 'dee', status: 'pending', dueAt: '2030-01-01' } as const;
  await ann.store.put('scheduled_email', invite);
  await world.restartCloud(async () => {
    expect(await ann.api(unpublishEvent, { id })).toMatchObject({ ok: true, warning: expect.stringContaining('asks again') as string });
  });
  expect(await guest('get', {})).toEqual(ok);
  const now = ann.now();
  ann.now = () => now + 2 * retryEveryMs;
  await ann.use(retries).tryDue();
  expect(await guest('get', {})).not.toEqual(ok);
  expect(ann.store.get(events, 'dinner')).toMatchObject({ unpublishedAt: expect.any(String) as string });
  await expect.poll(() => ann.store.get('scheduled_email', 'invite')?.status).toBe('paused');

  const again = await ann.api(publishEvent, { recordId: 'dinner' });
  expect(again).toMatchObject({ url: published.url });
  await expect.poll(() => ann.store.get('scheduled_email', 'invite')?.status).toBe('pending');
  // The app stopped before it had written down what the service answered.
  await ann.saveConfig({ eventRooms: [] });
  await ann.store.patch(events, 'dinner', { eventToken: undefined, eventUrl: undefined });
  const relearnt = await ann.api(publishEvent, { recordId: 'dinner' });
  expect(relearnt).toMatchObject({ url: published.url });
  expect(await ann.api(pullRegistrations, {})).toMatchObject({ total: 1 });
  const { id: known } = (relearnt.ok && relearnt.room) || { id };
  expect(await ann.api(deleteEventPage, { id: known, keepRecord: true })).toEqual({ ok: true });
  expect([await guest('get', {}), await register('Dee')]).toMatchObject([{ ok: false }, { ok: false }]);
  expect(await ann.api(publishEvent, { recordId: 'dinner' })).not.toMatchObject({ url: published.url });
  await ann.store.remove(events, 'dinner');
  await expect.poll(() => ann.loadConfig().eventRooms).toEqual([]);
});

test('a page asks what its form requires, and hides the link to an online event', async () => {
  const { world, ann, guest, register, mailTo } = await start();
  await using _ = world;
  const pageForm = { fields: [{ key: '', label: 'Job title', type: 'text', required: true }] };
  const pageBlocks = [{ id: 'closing', kind: 'closing', on: true, text: 'Bring **a friend**' }];
  await ann.store.patch(events, 'dinner', { pageForm, pageBlocks, joinUrl: 'zoom.us/j/77' });
  const headerImage = `data:image/png;base64,${Buffer.from('picture').toString('base64')}`;
  await ann.api(publishEvent, { recordId: 'dinner', headerImage });
  const page = await guest('get', {});
  expect(JSON.stringify(page)).not.toContain('zoom.us/j/77');
  expect(page).toMatchObject({ form: [{ key: 'job_title' }], brand: { page: { virtual: { platform: 'Zoom' } } }, full: false });
  expect(await (await fetch(String(page['headerImage']))).text()).toBe('picture');
  expect(await register('Cy')).toEqual({ ok: false, error: 'Please answer “Job title”.', field: 'job_title' });
  expect(await register('Cy', { answers: { job_title: 'Cook', other: 'x' } })).toMatchObject({ ok: true });
  expect(mailTo('cy').words).toMatch(/Bring a friend[\s\S]*Bring <strong>a friend<\/strong>/);
  await ann.api(pullRegistrations, {});
  expect(await ann.store.find('lead', { source: 'event' })).toMatchObject([{ answers: { job_title: 'Cook' }, jobTitle: 'Cook' }]);
});

test('guests hear once that an event moved or was called off, with what changes their calendars, and its page takes nobody more', async () => {
  const { world, ann, register, guest, mailTo } = await start();
  await using _ = world;
  const told = async (): Promise<unknown> => {
    const answer = await ann.api(tellGuests, { recordId: 'dinner' });
    await ann.use(queueWorker).processScheduledEmails();
    return 'told' in answer ? answer.told : answer;
  };
  await ann.store.put('contact', { id: 'bo', firstName: 'Bo', email: 'bo@quill.example' });
  await ann.store.link('dinner', 'bo');
  await register('Cy');
  // A calendar takes a change from nobody but who invited.
  const organizer = (): string | undefined => /^ORGANIZER.*mailto:(.*)/m.exec(mailTo('cy').calendar.replaceAll('\r\n ', ''))?.[1];
  expect(organizer()).toBe('ann@quill.example');
  expect(await told()).toMatchObject({ ok: false });
  const sender = { fromName: 'Harbor Suppers', replyTo: 'bo@quill.example' };
  await ann.store.patch(events, 'dinner', { time: '6:00 PM ET', location: 'Pier 9', ...sender } as object);
  await ann.api(publishEvent, { recordId: 'dinner' });
  expect(ann.loadConfig().eventRooms).toMatchObject([{ guestsKnow: '2030-03-10 · 5:00 PM ET' }]);
  await register('Dee');
  expect(mailTo('dee').calendar).toMatch(/SEQUENCE:2\r\nDTSTART:20300310T220000Z/);
  // Who unsubscribed or has no address gets no mail, and the host hears of it.
  await ann.store.put('lead', {
    id: 'flo',
    name: 'Flo',
    email: 'flo@fir.example',
    eventId: 'dinner',
    status: 'registered',
    unsubscribed: true,
  } as never);
  expect(await ann.api(tellGuests, { recordId: 'dinner' })).toEqual({ ok: true, told: 1, untold: ['Bo', 'Flo'] });
  await ann.use(queueWorker).processScheduledEmails();
  await ann.store.remove('lead', 'flo');
  expect(mailTo('cy').words).toMatch(/Subject: New day, time or place: Harbor dinner[\s\S]*Pier 9/);
  expect(mailTo('cy').words).toMatch(/^From: "?Harbor Suppers"? <ann@quill\.example>/m);
  expect(mailTo('cy').words).toMatch(/^Reply-To: bo@quill\.example/m);
  // Whoever runs the event with the user plans by the same day.
  const [notice] = await ann.store.find('scheduled_email', { contactId: 'bo' });
  expect(notice?.inlineBody).toMatch(/^Hello Bo,[\s\S]*6:00 PM ET\nPier 9/);
  expect(mailTo('cy').calendar).toMatch(/METHOD:REQUEST[\s\S]*SEQUENCE:2\r\nDTSTART:20300310T220000Z/);
  expect(organizer()).toBe('ann@quill.example');

  // Called off by a slip: nobody heard of it, and nobody has to.
  const isBehind = (): boolean => Boolean(ann.loadConfig().eventRooms?.[0]?.guestsBehindAt);
  for (const [status, behind] of Object.entries({ Cancelled: true, Planned: false })) {
    await ann.store.patch(events, 'dinner', { status } as object);
    await expect.poll(isBehind).toBe(behind);
    // The page follows behind, and must not be taken for what it says later.
    await expect.poll(async () => Boolean((await guest('get', {}))['calledOff'])).toBe(behind);
  }

  // Where nobody registers, those who were asked to come by hear of it.
  await ann.store.put('contact', { id: 'gus', firstName: 'Gus', email: 'gus@fir.example' });
  await ann.store.patch(events, 'dinner', { status: 'Cancelled', walkIn: true, _invited: ['gus'] } as object);
  await expect.poll(() => guest('get', {})).toMatchObject({ calledOff: true });
  expect(await register('Eli')).toEqual({ ok: false, error: 'This event was called off.' });
  expect(await told()).toBe(3);
  expect(mailTo('gus').words).toMatch(/Subject: Called off: Harbor dinner/);
  expect(mailTo('dee').calendar).toMatch(/METHOD:CANCEL[\s\S]*SEQUENCE:9/);
  expect(await told()).toMatchObject({ ok: false });
  // A new day is found for it meanwhile.
  await ann.store.patch(events, 'dinner', { date: '2030-04-10' } as object);
  await ann.api(publishEvent, { recordId: 'dinner' });
  expect(isBehind()).toBe(false);
  await ann.store.patch(events, 'dinner', { status: 'Planned' } as object);
  await expect.poll(() => register('Eli')).toMatchObject({ ok: true });
  // Whoever was told that it is off has to hear that it is on.
  expect(isBehind()).toBe(true);
});

test('the guests of a deleted event can be told, and it goes off their calendars though it is on file no more', async () => {
  const { world, ann, register, mailTo } = await start();
  await using _ = world;
  await register('Cy');
  await ann.api(pullRegistrations, {});
  const expected = (type: string): Promise<unknown> => ann.api(expectedEvents, { type, ids: ['dinner'] });
  expect(await expected('contact')).toEqual({ ok: true, events: [] });
  expect(await expected('marketing_event')).toEqual({ ok: true, events: [{ recordId: 'dinner', name: 'Harbor dinner', guests: 1 }] });
  // Two windows may ask at once.
  const told = await Promise.all([1, 2].map(() => ann.api(tellOfEnd, { recordId: 'dinner' })));
  expect(told).toEqual([1, 2].map(() => ({ ok: true, told: 1, untold: ['Bo'] })));
  expect(await ann.store.find('scheduled_email', { eventId: 'dinner', kind: 'event_notice' })).toHaveLength(1);
  await ann.store.remove(events, 'dinner');
  await expect.poll(() => ann.api(eventRooms, {})).toEqual({ ok: true, rooms: [] });
  await ann.use(queueWorker).processScheduledEmails();
  expect(mailTo('cy').words).toMatch(/Subject: Called off: Harbor dinner/);
  expect(mailTo('cy').calendar).toMatch(/METHOD:CANCEL[\s\S]*DTSTART:20300310T210000Z/);
});

test('a page that a colleague published is kept with them: it is said so, and not published a second time', async () => {
  const { world, ann } = await start();
  await using _ = world;
  const published = { eventUrl: 'https://pages.example/e/1', pageInstallId: 'inst_colleague' };
  await ann.store.put(events, { id: 'theirs', name: 'Their dinner', date: '2030-01-05', ...published });
  const said = expect.stringContaining('A colleague published this event’s page');
  expect(await ann.api(eventRegistrants, { recordId: 'theirs' })).toMatchObject({ pageKept: said });
  expect(await ann.api(publishEvent, { recordId: 'theirs' })).toMatchObject({ ok: false, error: said });
});
