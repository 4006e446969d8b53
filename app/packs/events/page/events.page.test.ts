import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import type { CardContext } from '#core/page/sections.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import { rememberTyped } from '#core/page/typed-lines.ts';
import type { EventMailLog } from '../shared/mail-log.ts';

let served: Served;
const room = { id: 'r1', eventId: 'e1', title: 'Gala', url: 'https://x.example/e/1', token: 't' };
const [redrawn, opened] = [vi.fn(), vi.fn()];
const toast = (): string => document.getElementById('toasts')?.lastElementChild?.textContent?.replace(/\s+/g, ' ').trim() ?? '';
const find = <Type extends HTMLElement>(selector: string): Type => document.querySelector<Type>(selector)!;

function card(type: string, context: object): HTMLElement {
  const place = find('#pages');
  const given = {
    type: 'marketing_event',
    id: 'e1',
    record: { id: 'e1', name: 'Gala', time: '5:00 PM - 6:30 PM PST' },
    ...context,
  } as unknown as CardContext;
  place.innerHTML = String(on.SECTION_REGISTRY[type]?.renderEntity?.(given) ?? '');
  return place;
}

/** Presses and answers the question that follows. */
async function yes(work: Promise<unknown>): Promise<string> {
  const asked = await vi.waitUntil(() => document.querySelector<HTMLDialogElement>('#confirmModal'));
  const words = asked.textContent?.replace(/\s+/g, ' ').trim() ?? '';
  asked.close('ok');
  await work;
  return words;
}

beforeAll(async () => {
  openFrame();
  served = serve({});
  expose({
    _edtDef: () => undefined,
    _entityDetailRefresh: redrawn,
    _entityReloadRecord: redrawn,
    _openEntityPage: opened,
    _trackAgo: () => '1d ago',
    _zvSharesTidy: () => {},
    _zvsAction: () => {},
  });
  Object.assign(window, {
    _entityDetailState: { type: 'marketing_event', id: 'e1', record: { id: 'e1', name: 'Gala', time: '5:00 PM - 6:30 PM PST' } },
  });
  await import('./second-half.ts');
});
beforeEach(() => {
  openFrame();
  served.asked.length = 0;
  redrawn.mockClear();
});

test('the card saves what was typed alone, keeps it over a redraw, and publishes the page', async () => {
  served.answers = {
    'POST /api/entity/marketing_event': { ok: true, id: 'e1', record: {} },
    '/api/events/publish': { ok: false, error: 'The service is away.' },
  };
  const context = { evRoom: null, evRegs: [], evFromDefault: 'Quill Events' };
  const venue = card('event_page', context).querySelector<HTMLInputElement>('#epF_location')!;
  venue.value = 'Pier 3';
  venue.dispatchEvent(new Event('input'));
  expect(card('event_page', context).querySelector<HTMLInputElement>('#epF_location')?.value).toBe('Pier 3');
  await on._epPublish(null);
  expect(served.asked.map(({ body }) => body)).toEqual([{ record: { id: 'e1', location: 'Pier 3' }, existing: true }, { recordId: 'e1' }]);
  expect(toast()).toBe('Not published The service is away.');
  served.answers['/api/events/publish'] = { ok: true, room, url: room.url };
  served.asked.length = 0;
  await on._epPublish(null);
  expect([served.asked.length, redrawn.mock.calls.length]).toEqual([1, 1]);
});

test('a new day typed into an event that was held is saved on the next one, which opens', async () => {
  const held = { name: 'Gala', when: 'Thursday, January 21', guests: 101 };
  served.answers = {
    '/api/events/held': { ok: true, held },
    '/api/events/next': { ok: true, id: 'e2' },
    'POST /api/entity/marketing_event': { ok: true, id: 'e2', record: {} },
  };
  const day = card('event_page', { evRoom: null, evRegs: [] }).querySelector<HTMLInputElement>('#epF_date')!;
  day.value = '2027-02-18';
  day.dispatchEvent(new Event('input'));
  expect(await yes(on._epPublish(null))).toContain('“Gala” took place on Thursday, January 21, with 101 guests.');
  expect(served.asked.at(-1)?.body).toEqual({ record: { id: 'e2', date: '2027-02-18' }, existing: true });
  expect(opened).toHaveBeenCalledWith('marketing_event', 'e2');
  expect(card('event_page', {}).querySelector<HTMLInputElement>('#epF_date')?.value).toBe('');
});

test('a meeting link that guests could not follow says so while it is typed', () => {
  document.body.insertAdjacentHTML('beforeend', '<p id="epJoinNote"></p>');
  const note = document.body.lastElementChild!;
  on._epJoinTyped('https://zoom.us/j/1 Passcode: 9');
  expect(note.textContent).toContain('Only the link itself');
  on._epJoinTyped('https://zoom.us/j/1');
  expect(note.textContent).toContain('Join on Zoom');
  note.remove();
});

test('a page is pulled, taken down and deleted with the words that its answer calls for', async () => {
  const shown = card('event_page', { evRoom: { ...room, when: '2026-03-01 · 5:00 PM', location: 'Pier 1' }, evRegs: [] });
  expect(shown.textContent).toContain('Guests still read “Gala · Sunday, March 1, 2026 · 5:00 PM · Pier 1”');
  // More seats are given out only once the page knows of them.
  const seated = { record: { id: 'e1', name: 'Gala', capacity: '40 seats' }, evRegs: [] };
  const seatsOn = (capacity: number): string => card('event_page', { ...seated, evRoom: { ...room, capacity } }).textContent ?? '';
  expect(seatsOn(30)).toContain('The page still has 30 seats. Republish to update the page.');
  expect(seatsOn(40)).not.toContain('Changed since');
  // A colleague's page has its key on their computer.
  const theirs = { record: { id: 'e1', name: 'Gala', eventUrl: 'https://events.example/e/gala' }, evRoom: null, evRegs: [] };
  const kept = { ...theirs, evPageKept: 'It is changed on Bo’s computer.' };
  expect(card('event_page', kept).textContent).toMatch(/Live\s+events\.example\/e\/gala\s+It is changed on Bo’s computer/);
  const canPublish = (context: object): boolean =>
    String(on.SECTION_REGISTRY['event_page']?.headerActions?.(context as CardContext)).includes('epPublishBtn');
  expect([kept, theirs].map(canPublish)).toEqual([false, true]);
  // Its guests come from there: here, a pull would tell of none.
  const offers = ({ record }: { record: object }): string =>
    String(on.SECTION_REGISTRY['event_registered']?.headerActions?.({ record } as unknown as CardContext));
  expect([offers(theirs), offers(seated)]).toEqual(['', expect.stringContaining('Pull registrations')]);
  card('event_page', { evRoom: room, evRegs: [] });
  served.answers = {
    '/api/events/pull': { ok: true, imported: 1, unregistered: 2, total: 9 },
    '/api/events/unpublish': { ok: true, pulled: 3 },
    '/api/events/delete': { ok: true, warning: 'Not confirmed yet.' },
  };
  await on._epPull(null);
  expect(toast()).toBe('Pulled 1 new registration · 2 unregistered of 9 upstream');
  expect(await yes(on._epPageUnpublish(null, 'r1'))).toContain('Stop sharing “Gala”?');
  expect(toast()).toBe('Stopped sharing 3 registrations pulled in first. Publish again whenever you like.');
  expect(await yes(on._epPageDelete(null, 'r1'))).toContain('The event record itself stays.');
  expect([toast(), served.asked.at(-1)?.body]).toEqual(['Page removed from your list Not confirmed yet.', { id: 'r1', keepRecord: true }]);
});

test('a full event says so, and seating somebody past its limit takes a yes', async () => {
  const seats = { ok: true, cap: 30, taken: 30, full: true, waiting: 1, live: true, invitesQueued: 2 };
  const waiting = [{ id: 'l1', name: 'Cy Fir' }];
  const shown = card('event_registered', { evRegs: [], evWait: waiting, evSeats: seats }).textContent?.replace(/\s+/g, ' ') ?? '';
  expect(shown).toMatch(/30 of 30 seats taken Full · 1 waiting.*\(2 invites still queued\)\. Move someone up/);
  const past = card('event_registered', { evRegs: [], evWait: waiting, evSeats: seats, record: { date: '2020-02-03', time: '5:00 PM' } });
  expect(past.textContent).not.toContain('The page takes names');
  served.answers = {
    '/api/events/promote': ({ over }: { over: boolean }) =>
      over ? { ok: true, confirmed: true, over } : { ok: false, full: true, error: 'The event is full.' },
  };
  const pressed = find<HTMLButtonElement>('[data-lead=l1]');
  expect(await yes(on._epPromote(pressed))).toContain('Register Cy Fir anyway? That makes it 31 of 30.');
  expect(toast()).toBe('Registered Cy Fir has their confirmation email. The event is now over its limit, by your choice.');
  served.answers['/api/events/promote'] = { ok: true, confirmed: false, over: false, untold: true };
  await on._epPromote(pressed);
  expect(toast()).toBe('Registered Cy Fir is registered; this event has no emails yet, so tell them yourself.');
  served.answers['/api/events/waitlist-add'] = { ok: true, already: false, position: 2, mailed: true, invitesStopped: true };
  const form = find('[data-evwl-form]');
  await on._evWlAdd(form.querySelector<HTMLButtonElement>('.btn.primary')!, 'e1');
  expect(toast()).toBe('An email address is needed');
  form.querySelector<HTMLInputElement>('[name=email]')!.value = 'dee@fir.example';
  await on._evWlAdd(form.querySelector<HTMLButtonElement>('.btn.primary')!, 'e1');
  expect(toast()).toBe('On the waiting list dee@fir.example is number 2, and has an email saying so. Their invites stopped.');
  expect([form.hidden, form.querySelector<HTMLInputElement>('[name=email]')!.value]).toEqual([true, '']);

  // The card is drawn anew with the new guest while their mail still leaves.
  const add = async (answer: object): Promise<unknown[]> => {
    served.answers['/api/events/waitlist-add'] = () => {
      const typeAgain = rememberTyped(find('#pages'));
      card('event_registered', { evRegs: [], evWait: waiting, evSeats: seats });
      typeAgain();
      return answer;
    };
    on._evWlForm(find('.event-waiting .btn'), true);
    find<HTMLInputElement>('[data-evwl-form] [name=email]').value = 'eve@fir.example';
    await on._evWlAdd(find('[data-evwl-form] .btn.primary'), 'e1');
    return [find('[data-evwl-form]').hidden, find<HTMLInputElement>('[data-evwl-form] [name=email]').value];
  };
  expect(await add({ ok: true, already: false, position: 3, mailed: true })).toEqual([true, '']);
  expect(await add({ ok: false, error: 'The service is away.' })).toEqual([false, 'eve@fir.example']);
});

test('who is half entered for the waiting list, and the guests that are ticked, stay while registrations are pulled', async () => {
  const [evRegs, evWait] = [[{ id: 'l1', name: 'Cy Fir' }, { id: 'l2' }], []];
  const draw = (): HTMLElement => card('event_registered', { evRegs, evWait, evSeats: null });
  draw();
  Object.assign(on._entityDetailState!, { mountEl: find('#pages') });
  find('[value=l2]').click();
  on._evWlForm(find('.event-waiting .btn'), true);
  const type = (name: string, value: string): void => {
    const line = find<HTMLInputElement>(`[data-evwl-form] [name=${name}]`);
    line.value = value;
    line.dispatchEvent(new Event('input', { bubbles: true }));
  };
  type('name', 'Dee');
  served.answers['/api/events/pull'] = { ok: true, imported: 0, total: 2 };
  redrawn.mockImplementationOnce(() => {
    type('email', 'dee@');
    draw();
  });
  await on._epPull(null);
  const typed = [...document.querySelectorAll<HTMLInputElement>('[data-evwl-form] .cell input')].map(({ value }) => value);
  expect([typed, find('[data-evwl-form]').hidden]).toEqual([['Dee', 'dee@', ''], false]);
  expect([...document.querySelectorAll<HTMLInputElement>('.ep-att-cb:checked')].map(({ value }) => value)).toEqual(['l2']);

  // Whoever went on to another event meanwhile finds nothing of it there.
  const state = on._entityDetailState!;
  redrawn.mockImplementationOnce(() => {
    Object.assign(window, { _entityDetailState: { ...state, id: 'e2' } });
    draw();
  });
  await on._epPull(null);
  expect([find<HTMLInputElement>('[data-evwl-form] [name=name]').value, document.querySelector('.ep-att-cb:checked')]).toEqual(['', null]);
  Object.assign(window, { _entityDetailState: state });
});

test('a partner is made once and put on the event, and hears back though the list can’t be read again', async () => {
  const partners = [{ id: 'p1', type: 'partner', name: 'Fir', email: 'Hi@fir.example', logo: '', url: '' }];
  const team = { ok: true, attendees: [], partners, companies: [] };
  served.answers = {
    '/api/events/attendees': team,
    '/api/events/linkable-search': { ok: true, results: [] },
    'POST /api/entity/partner': { ok: true, id: 'p2' },
    '/api/events/link-attendee': { ok: true },
  };
  const record = { id: 'e1', name: 'Gala', replyAlso: ['hi@fir.example', 'bo@elm.example'] };
  card('event_page', { record, evRoom: null, evRegs: [], evFromDefault: '' });
  await on._epPartnersLoad();
  expect(on._epExtrasPatch({}).replyAlso).toEqual(record.replyAlso);
  served.answers['/api/events/attendees'] = { ok: false, error: 'away' };
  await on._epPartnersLoad();
  expect(on._epExtrasPatch({}).replyAlso).toEqual(record.replyAlso);
  // As it is copied from a mail.
  find<HTMLInputElement>('#epReplyAlsoExtra').value = '"Elm, Bo" <bo@elm.example>; Cy Oak <cy@oak.example>';
  expect(on._epExtrasPatch({}).replyAlso).toEqual([...record.replyAlso, 'cy@oak.example']);

  find<HTMLInputElement>('#epPartnerQ').value = 'Elm';
  on._epPartnerSearch();
  const make = await vi.waitUntil(() => find<HTMLButtonElement>('#epPartnerRs button'));
  const linked = Promise.withResolvers<object>();
  served.answers['/api/events/link-attendee'] = () => linked.promise;
  make.click();
  await vi.waitUntil(() => served.asked.some(({ path }) => path === '/api/events/link-attendee'));
  // The partner is made by now, and not on the event yet.
  make.click();
  linked.resolve({ ok: true });
  await vi.waitUntil(() => !find<HTMLInputElement>('#epPartnerQ').value);
  expect(served.asked.filter(({ path }) => path === '/api/entity/partner')).toHaveLength(1);
  expect(toast()).toBe('Partner added Elm — publish to put them on the page.');
});

test.each([
  [{ ok: true }, 'Registration cancelled Cy has been unregistered and sent a cancellation email with a calendar update.'],
  [
    { ok: true, local: true, mailed: false, mailError: 'offline' },
    'Registration cancelled Cy was cancelled here, but the cancellation email did not go: offline',
  ],
  [{ ok: false, error: 'away' }, 'Cancel failed away'],
])('a cancelled guest: %o', async (answer, told) => {
  served.answers = { '/api/events/cancel-registration': answer };
  expect(await yes(on._epCancelReg(document.createElement('button'), 'l1', 'Cy'))).toContain("Cancel Cy's registration?");
  expect(toast()).toBe(told);
});

test('a mail is shown with a made-up person, and its log tells rates of what arrived', async () => {
  const counts = { sent: 10, delivered: 8, opened: 4, clicked: 2, scanned: 1, bounced: 2, left: 0, ooo: 0, delayed: 0 };
  const group = {
    name: 'Cy',
    company: 'Fir',
    count: 2,
    addresses: ['a', 'b'],
    why: 'No such user',
    code: '550',
    step: 'Invite',
    latestAt: '2020-01-01',
    status: 'bounced',
    contactId: '',
  };
  const log: Partial<EventMailLog> = {
    ok: true,
    sent: [],
    issueGroups: [group as never],
    counts,
    queued: 3,
    registered: 1,
    registeredTotal: 2,
    recipients: 5,
    days: [],
  };
  served.answers = { '/api/events/mail-log': log };
  const mail = {
    id: 'Fu-1',
    name: 'Gala — Invite',
    subject: 'Come',
    body: '<p>Hi {{ FirstName }}{{Company}}{{x1}}</p>',
    sequence: 'Invites',
    when: 'at once',
    sent: 1,
    queued: 0,
  };
  const emails = {
    ok: true,
    minted: true,
    sent: 1,
    queued: 0,
    emails: [mail],
    brand: { name: '', primary: '#000000', accent: '#000000' },
    from: 'Quill Events',
    byRelay: false,
  };
  const place = card('event_emails', { evEmails: emails });
  expect(place.querySelector('iframe')?.srcdoc).toContain('<p>Hi Alex{{x1}}</p>');
  await expect
    .poll(() => place.textContent?.replace(/\s+/g, ' '))
    .toMatch(/Delivered880% of sent.*Opened450% of delivered.*Bounced220% of sent.*Cy · Fir · 2 attempts, 2 addresses tried — Invite/);
  const [show] = place.querySelectorAll<HTMLButtonElement>('.event-mail button');
  on._evEmailShow('evEmail_Fu-1', show!);
  expect(show?.textContent).toBe('Hide');
  await expect.poll(() => parseInt(place.querySelector('iframe')!.style.height, 10)).toBe(560);
  // Another mail was sent meanwhile.
  place.innerHTML = String(on._evEmailsHtml({ ...emails, look: 'card', tagline: '', ok: true }, {}));
  expect([place.querySelector('.event-mail button')?.textContent, place.querySelector('iframe')?.checkVisibility()]).toEqual([
    'Hide',
    true,
  ]);
  await expect.poll(() => parseInt(place.querySelector('iframe')!.style.height, 10)).toBe(560);
});

test('guests are marked by their ticks, a role is taken back by a second press, and a recap tells what became of it', async () => {
  served.answers = {
    '/api/events/attended': { ok: true, marked: 1, enrolled: 1 },
    '/api/events/team-role': { ok: true },
    '/api/events/recap': { ok: true, html: '<p>8 came</p>', stats: { attended: 8, noShow: 2, score: 80 } },
    '/api/events/feedback-share': { ok: true, sent: 1, to: ['ann@b.example'], failed: ['x@y.example: full'] },
    '/api/events/recap-send': { ok: true, sent: 1, failed: ['x@y.example: full'] },
  };
  const split = [
    { rating: 'hot', by: 'Ann' },
    { rating: 'ice', by: 'Bo' },
  ];
  const guests = card('event_registered', {
    evRegs: [{ id: 'l1', name: 'Cy', eventRatingList: split }],
    evWait: [],
    evUnreg: [],
    evInvited: [{ id: 'ana', name: 'Ana' }],
  });
  expect(guests.textContent).toContain('Split');
  // Who was asked to an open house registers nowhere, and is on its page all the same.
  expect(guests.textContent).toMatch(/Invited\s*1\s*Ana/);
  const came = [...guests.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === 'Came')!;
  await on._epAttendMark(came, 'e1', 'attended');
  expect([toast(), served.asked.length]).toEqual(['Check people first', 0]);
  guests.querySelector<HTMLInputElement>('.ep-att-cb')!.checked = true;
  await on._epAttendMark(came, 'e1', 'attended');
  expect(toast()).toBe('1 marked attended 1 enrolled in the Follow-up sequence.');

  served.asked.length = 0;
  const team = card('event_attendees', { evAtt: [{ id: 'p1', type: 'contact', name: 'Ann', email: 'a@b.example', role: 'host' }] });
  [...team.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === 'Host')!.click();
  await vi.waitFor(() => expect(served.asked[0]?.body).toEqual({ recordId: 'e1', personId: 'p1', role: '' }));

  served.answers['/api/events/summary-to'] = { ok: false, error: 'The disk is full.' };
  const summary = team.querySelector<HTMLInputElement>('input[type=checkbox]')!;
  summary.click();
  await vi.waitFor(() => expect([toast(), summary.checked]).toEqual(['Not saved The disk is full.', false]));

  await on._epFeedbackShare('e1', came);
  expect(toast()).toBe('Feedback sent To 1 host: ann@b.example · failed: 1');

  on._evRecapOpen();
  await vi.waitFor(() => expect(find('#evRcStatus').textContent).toBe('8 attended · 2 no-show · score 80/100'));
  const send = [...find('#evRecapModal').querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === 'Send recap')!;
  await on._evRecapSend(send);
  expect(find('#evRcMsgOut').textContent).toBe('Add at least one email address.');
  find<HTMLInputElement>('#evRcTo').value = 'ann@b.example';
  await on._evRecapSend(send);
  expect(find('#evRcMsgOut').textContent).toBe('Sent to 1 recipient. Failed: x@y.example: full');
});

test('guests stay ticked while somebody of the team gets a role', async () => {
  const guests = { evRegs: [{ id: 'l1', name: 'Cy Fir' }], evSeats: null };
  card('event_registered', guests);
  find<HTMLInputElement>('.ep-att-cb').checked = true;
  served.answers = { '/api/events/team-role': { ok: true } };
  Object.assign(on._entityDetailState!, { mountEl: find('#pages') });
  redrawn.mockImplementationOnce(() => card('event_registered', guests));
  await on._epTeamRole('e1', 'ann', 'host');
  expect([redrawn.mock.calls.length, find<HTMLInputElement>('.ep-att-cb').checked]).toEqual([1, true]);
});

test('a cost is typed in on the card, and sent once by Enter', async () => {
  served.answers = { '/api/events/cost': { ok: true, amount: 12.5, currency: 'USD', total: 112.5, sums: { USD: 112.5 } } };
  const sums = { USD: 100, EUR: 64.5 };
  card('event_performance', { evFigures: { guests: { registrants: [], waitlist: [], unregistered: [] }, sums, views: 0, views7: 0 } });
  expect(document.body.textContent).toContain('$100 + €64.50');
  on._epCostForm('e1');
  find<HTMLInputElement>('#epCostWhat_e1').value = 'Venue';
  find<HTMLInputElement>('#epCostAmount_e1').value = '12.5';
  find<HTMLFormElement>('.event-cost').requestSubmit();
  find<HTMLFormElement>('.event-cost').requestSubmit();
  await vi.waitFor(() => expect(toast()).toBe('Cost added $12.50 — the event now costs $112.50.'));
  expect(served.asked.map(({ body }) => body)).toEqual([{ recordId: 'e1', what: 'Venue', amount: '12.5' }]);
});

test('of more partners than the page names, the card tells whom it leaves out', async () => {
  const names = ['Ash', 'Birch', 'Cedar', 'Elm', 'Fir', 'Holly', 'Larch', 'Oak'];
  const partners = names.map((name) => ({ id: name, type: 'partner', name, email: '', logo: '', url: '' }));
  served.answers = { '/api/events/attendees': { ok: true, attendees: [], partners, companies: [] } };
  const record = { id: 'e1', name: 'Gala' };
  card('event_page', { record, evRoom: null, evRegs: [], evFromDefault: '' });
  await on._epPartnersLoad();
  expect(find('#epPartnersList .soon').textContent).toMatch(/ Larch, Oak\.$/);
  const { evFromCard } = await import('./look/view.ts');
  expect(evFromCard(record).brand.page?.partners.map(({ name }) => name)).toEqual(names.slice(0, 6));
});
