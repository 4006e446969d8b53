/** Sets an event up: when and where, by whom, what its page asks, who is invited; with the page beside it. */
import { ask } from '#core/page/ask.ts';
import { dataAddress } from '#core/page/data-address.ts';
import { call, checked, element, type Handlers, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, iconButton, row, textArea, toggle } from '#core/page/kit.ts';
import { _zvShrinkImage } from '#core/page/shrink-image.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { allLists } from '#book/lists/shared/list-routes.ts';
import { listMembers } from '#book/lists/shared/member-routes.ts';
import { _zvTodayLocal, localDay } from '#book/records/shared/calendar-day.ts';
import { type Linkable, linkableSearch } from '#book/search/shared/linkable-search.ts';
import { eventSetup, evWhenErr, type Format, makeEvent, type TeamMember, type TeamRole } from '../../shared/new-event.ts';
import { mailPicture } from '../look/pictures.ts';
import { onlyAccounts } from '../prospects/only-accounts.ts';
import { type Box, evFields, type EvView, type Options, seatsOf } from './state.ts';
import { evPlace, evWhen } from './words.ts';
import { evPrevPaint } from './preview.ts';

type Context = ReturnType<Handlers['_zvsWizCtx']>;
const stage = (): Context => on._zvsWizCtx();
export function mine(): EvView | undefined {
  const { cur } = stage().ST;
  return cur?.view === 'ev' ? (cur as EvView) : undefined;
}
function drawn(view: EvView, change: Partial<EvView> = {}): void {
  const moves = change.step !== undefined && change.step !== view.step;
  Object.assign(view, change);
  if (mine() !== view) return;
  stage().render();
  if (moves) stage().stage()?.scrollTo(0, 0);
}
const idle = (): EvView | undefined => (mine()?.busy ? undefined : mine());
const mostHits = 8;
const thursday = 4;
/** Time to write the invitations and have them answered. */
const ahead = 14;

/** The first Thursday after two weeks. */
export function usualDay(from: Date = new Date()): string {
  const day = new Date(from.getFullYear(), from.getMonth(), from.getDate() + ahead);
  day.setDate(day.getDate() + ((thursday - day.getDay() + 7) % 7));
  return localDay(day);
}

export async function openEv(): Promise<void> {
  const at = stage();
  at.setBusy(true);
  const said = 'create an event';
  if (at.ST.cur?.view !== 'loading') at.show({ view: 'loading', said });
  const place = at.ST.cur;
  const answer = await ask(eventSetup, {});
  if (at.ST.cur !== place) return;
  const setup = answer.ok ? answer : undefined;
  const view: EvView = {
    view: 'ev',
    said,
    step: 1,
    type: setup?.type ?? 'marketing_event',
    setup,
    q: { team: '', inv: '' },
    hits: {},
    busy: false,
    error: '',
    o: {
      name: '',
      kind: 'in_person',
      date: usualDay(),
      start: '18:00',
      end: '20:00',
      location: '',
      address: '',
      joinUrl: '',
      description: '',
      banner: '',
      bannerName: '',
      team: setup?.me ? [setup.me] : [],
      ask: { company: true, title: true, phone: false },
      custom: '',
      capacity: '',
      fromName: setup?.fromName ?? '',
      replyTo: '',
      invite: [],
      inviteNow: false,
      kickoff: true,
      summary: setup?.canSummarize ?? false,
    },
  };
  at.done(view);
}

export function _zvsEv<Key extends keyof Options>(key: Key, given: Options[Key], redraw = false): void {
  const view = idle();
  if (!view) return;
  view.o[key] = given;
  if (redraw) stage().render();
  else evPrevPaint(view);
}
export function _zvsEvKind(kind: string): void {
  _zvsEv('kind', kind as Format, true);
}
export function _zvsEvAsk(key: keyof Options['ask'], isOn: boolean): void {
  const view = idle();
  if (!view) return;
  view.o.ask[key] = isOn;
  evPrevPaint(view);
}

export function _zvsEvStep(to: number): void {
  const view = idle();
  if (!view) return;
  const { o } = view;
  const error = to >= 2 ? evWhenErr(o, _zvTodayLocal()) : '';
  if (error) return drawn(view, { error, step: 1 });
  if (to >= 4 && !o.fromName.trim()) return drawn(view, { error: 'Who are the emails from? Fill in “Emails come from”.', step: 3 });
  if (to >= 4 && o.replyTo.trim() && !/^[^\s@]+@[^\s@]+\.[a-z]{2,}$/i.test(o.replyTo.trim()))
    return drawn(view, { error: 'Replies go to: that is not an email address.', step: 3 });
  drawn(view, { error: '', step: to });
}

function focusEnd(which: Box): void {
  const box = document.querySelector<HTMLInputElement>(`#zvsEvQ_${which}`);
  box?.focus();
  box?.setSelectionRange(box.value.length, box.value.length);
}
let searched: Box = 'team';
const finding = typedSearch(
  220,
  (q) => ask(linkableSearch, { q }),
  (answer) => {
    const view = mine();
    if (!view) return;
    const which = searched;
    const found = answer.ok ? answer.results.filter(({ kind }) => which === 'team' || kind === 'contact').slice(0, mostHits) : undefined;
    view.hits[which] = found;
    // Whoever has gone on to another field stays there.
    drawn(view, { error: answer.ok ? '' : `The search did not answer: ${answer.error}` });
  },
);
export function _zvsEvFind(which: Box, text: string): void {
  const view = idle();
  if (!view) return;
  view.q[which] = text;
  finding.cancel();
  searched = which;
  if (text.trim().length >= 2) return finding.search(text.trim());
  view.hits[which] = undefined;
  drawn(view);
  focusEnd(which);
}

const keyOf = ({ email, id, name }: Pick<TeamMember, 'email' | 'id' | 'name'>): string => (email || id || name).toLowerCase();
function clear(view: EvView, which: Box): void {
  view.q[which] = '';
  view.hits[which] = undefined;
  drawn(view);
}

export function _zvsEvTeamAdd(at: number, role: TeamRole): void {
  const view = idle();
  const hit = view?.hits.team?.[at];
  if (!view || !hit) return;
  const { kind, id, name, email, sub } = hit;
  if (!view.o.team.some((one) => keyOf(one) === keyOf(hit)))
    view.o.team.push({ kind, id, name, email, sub, role: kind === 'partner' ? 'partner' : role });
  clear(view, 'team');
}
export function _zvsEvTeamDrop(at: number): void {
  const view = idle();
  if (!view) return;
  view.o.team.splice(at, 1);
  drawn(view);
}
export function _zvsEvInvAdd(at: number): void {
  const view = idle();
  const hit = view?.hits.inv?.[at];
  if (!view || !hit) return;
  const { id, name, email, sub } = hit;
  if (!view.o.invite.some((one) => one.id === id)) view.o.invite.push({ id, name, email, sub });
  clear(view, 'inv');
}
export function _zvsEvInvDrop(id: string): void {
  const view = idle();
  if (view)
    _zvsEv(
      'invite',
      view.o.invite.filter((one) => one.id !== id),
      true,
    );
}

export async function _zvsEvLists(): Promise<void> {
  const view = idle();
  if (!view) return;
  if (view.lists) return drawn(view, { lists: undefined });
  const answer = await ask(allLists, {});
  if (answer.ok) drawn(view, { lists: answer.lists });
  else on.showToast({ kind: 'error', title: 'Your lists could not be read', msg: answer.error });
}
export async function _zvsEvListAdd(listId: string): Promise<void> {
  const view = idle();
  if (!view) return;
  stage().setBusy(true);
  const answer = await ask(listMembers, { recordId: listId });
  stage().setBusy(false);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The list could not be read', msg: answer.error });
  const known = new Set(view.o.invite.map(({ id }) => id));
  const fresh = answer.members.filter(({ id }) => id && !known.has(id) && known.add(id));
  view.o.invite.push(
    ...fresh.map(({ id, name, email, jobTitle, company }) => ({ id, name, email, sub: [jobTitle, company].filter(Boolean).join(' · ') })),
  );
  const others = answer.members.length - fresh.length;
  drawn(view, { lists: undefined });
  const [title, none] = [`${fresh.length} added from the list`, onlyAccounts(answer)];
  if (none) return void on.showToast({ kind: 'warning', title, msg: none });
  on.showToast({ kind: 'success', title, ...(others > 0 && { msg: `${others} already on it` }) });
}

const [bannerWidth, bannerQuality, bannerMost] = [1600, 0.85, 1_100_000];

export async function _zvsEvBanner(input: HTMLInputElement): Promise<void> {
  const [file] = input.files ?? [];
  const view = idle();
  if (!file || !view) return;
  const refused = (): void => void on.showToast({ kind: 'error', title: 'A picture, please', msg: 'JPEG or PNG.' });
  if (!file.type.startsWith('image/')) return refused();
  const address = await dataAddress(file).catch(() => '');
  const banner = address && (await _zvShrinkImage(address, bannerWidth, bannerQuality, bannerMost));
  if (!banner) return refused();
  Object.assign(view.o, { banner, bannerName: file.name });
  drawn(view);
}

const quoted = (labels: readonly string[]): string => {
  const all = labels.map((label) => `“${label}”`);
  return all.length > 1 ? `${all.slice(0, -1).join(', ')} and ${all.at(-1)}` : (all[0] ?? '');
};

export function evHappens({ o }: Pick<EvView, 'o'>): string[] {
  const names = (role: TeamRole): string[] => o.team.filter((one) => one.role === role).map(({ name }) => name);
  const [hosts, support, partners] = [names('host'), names('support'), names('partner')];
  const labels = evFields(o).map(({ label }) => label);
  const [seats, place, count] = [seatsOf(o), evPlace(o), o.invite.length];
  const hasMail = o.team.some(({ role, email }) => role !== 'partner' && email);
  const reply = o.replyTo.trim();
  return [
    `“${o.name.trim()}” goes on your calendar: ${evWhen(o)}${place && `, ${place}`}.`,
    hosts.length > 0 && `Hosted by ${hosts.join(', ')} — they show on the page as the hosts.`,
    support.length > 0 && `${support.join(', ')} ${support.length > 1 ? 'are' : 'is'} supporting: on the team, not shown as hosts.`,
    partners.length > 0 && `With ${partners.join(', ')} — their logo${partners.length > 1 ? 's' : ''} on the page beside yours.`,
    `The registration page goes live at a link of its own. It asks name, email and company${labels.length ? `; also ${quoted(labels)}` : ''}.${seats ? ` ${seats} seats, then a waiting list.` : ''}`,
    `Its emails are written from “${o.fromName.trim()}”: the invite, the confirmation with a calendar invite, reminders before, and a follow-up after.${reply ? ` Replies go to ${reply}.` : ''}`,
    count
      ? `${count} ${count > 1 ? 'people go' : 'person goes'} on the invite list${o.inviteNow ? ', and the invite goes out to them now.' : '. The invite waits until you send it from the event.'}`
      : 'Nobody is on the invite list yet. Add people or a list from the event any time.',
    o.kickoff && hasMail && 'Each of the team gets a “It’s live” email with their own link, so you can see who brought whom.',
    o.summary && hasMail && 'The team gets a short summary each morning: views, registrations, invites opened and clicked.',
  ].filter((line) => typeof line === 'string');
}

export async function _zvsEvGo(): Promise<void> {
  const view = idle();
  if (!view) return;
  const { o, type } = view;
  drawn(view, { busy: true, busyText: 'Setting it up…', error: '' });
  const { team, invite, capacity: _, ask: _ask, custom: _custom, bannerName: _name, ...rest } = o;
  const mailImage = o.banner ? await mailPicture(o.banner) : null;
  const answer = await ask(makeEvent, {
    ...rest,
    ...(mailImage && { mailImage }),
    type,
    team: team.map(({ kind, id, role }) => ({ kind, id, role })),
    fields: evFields(o),
    capacity: seatsOf(o),
    invite: invite.map(({ id }) => id),
  });
  if (!answer.ok) return drawn(view, { busy: false, error: answer.error || 'The event was not set up.' });
  const { id, type: made, url, parts } = answer;
  drawn(view, { busy: false, made: { id, type: made, url }, parts, step: 5 });
}

// How it is drawn.

type Typed = 'name' | 'location' | 'address' | 'joinUrl' | 'capacity' | 'fromName' | 'replyTo';
const typed = (label: string, key: Typed, o: Options, hint?: string): Html =>
  field({ label, value: o[key], hint, input: call('_zvsEv', key, value) });

function whenStep({ o }: EvView): Html {
  const tiles = [
    { k: 'in_person', t: 'In person' },
    { k: 'online', t: 'Online' },
    { k: 'hybrid', t: 'Both' },
  ];
  const time = (label: string, key: 'start' | 'end'): Html =>
    field({ label, type: 'time', value: o[key], change: call('_zvsEv', key, value) });
  return html`${typed('Name', 'name', o)}${on._zvsWizKit.tiles(stage(), tiles, o.kind, '_zvsEvKind')}
    ${field({ label: 'Day', type: 'date', value: o.date, change: call('_zvsEv', 'date', value) })}${time('From', 'start')}${time('To', 'end')}
    ${o.kind !== 'online' && html`${typed('Venue', 'location', o)}${typed('Address', 'address', o)}`}
    ${o.kind !== 'in_person' && typed('Join link', 'joinUrl', o, 'Zoom, Teams, Meet…')}`;
}

function searchBox(view: EvView, which: Box, label: string, add: (at: number) => Html): Html {
  const hits = view.hits[which];
  const one = ({ name, sub, email, kind }: Linkable, at: number): Html =>
    row({ title: html`<b class="cut">${name}</b>`, detail: sub || email || kind, actions: add(at) });
  return html`${field({ label, type: 'search', value: view.q[which], input: call('_zvsEvFind', which, value), more: { id: `zvsEvQ_${which}`, placeholder: 'Type a name' } })}
    ${hits && (hits.length > 0 ? hits.map(one) : empty({ text: 'No one by that name.' }))}`;
}

const roleWords: { readonly [Role in TeamRole]: string } = { host: 'Host', support: 'Support', partner: 'Partner' };

function pageStep(view: EvView): Html {
  const [kit, { o }] = [on._zvsWizKit, view];
  const add = (at: number): Html =>
    html`${button({ label: 'Host', small: true, press: call('_zvsEvTeamAdd', at, 'host') })}${button({ label: 'Support', small: true, press: call('_zvsEvTeamAdd', at, 'support') })}`;
  const team = o.team.map(({ name, sub, role }, at) =>
    row({
      title: html`<span class="cut">${name}</span> <span class="muted">${roleWords[role]}</span>`,
      detail: sub,
      actions: iconButton({ label: `Take ${name} off the team`, icon: 'close', small: true, press: call('_zvsEvTeamDrop', at) }),
    }),
  );
  const asks = (key: keyof Options['ask'], label: string): Html =>
    checkbox({ label, checked: o.ask[key], change: call('_zvsEvAsk', key, checked) });
  const file = { type: 'file', class: 'unseen', accept: 'image/jpeg,image/png', onchange: call('_zvsEvBanner', element as never) };
  return html`${kit.lbl('Who runs it')}${team}${searchBox(view, 'team', 'Add somebody', add)}
    ${kit.lbl('The page')}${textArea({ label: 'What it is about', rows: 4, value: o.description, input: call('_zvsEv', 'description', value) })}
    <p><label class="btn line small">${o.banner ? 'Another banner' : 'Add a banner'}<input${attributes(file)} /></label> <span class="muted">${o.bannerName}</span></p>
    ${kit.lbl('It asks name, email and company, and')}${asks('title', 'Job title')}${asks('phone', 'Phone')}
    ${textArea({ label: 'More questions', rows: 3, value: o.custom, hint: 'One a line, six at most', input: call('_zvsEv', 'custom', value) })}
    ${typed('Seats', 'capacity', o, 'Empty for no limit. When they are taken, a waiting list opens')}`;
}

function inviteStep(view: EvView): Html {
  const [kit, { o, lists, setup }] = [on._zvsWizKit, view];
  const add = (at: number): Html => button({ label: 'Add', small: true, press: call('_zvsEvInvAdd', at) });
  const people = o.invite.map(({ id, name, email, sub }) =>
    row({
      title: name,
      detail: sub || email,
      actions: iconButton({ label: `Take ${name} off the list`, icon: 'close', small: true, press: call('_zvsEvInvDrop', id) }),
    }),
  );
  const choices = lists?.map(({ id, name }) => row({ title: name, press: call('_zvsEvListAdd', id) }));
  const fromList = button({ label: lists ? 'Close the lists' : 'Add a list', small: true, kind: 'line', press: call('_zvsEvLists') });
  const mark = (label: string, key: 'inviteNow' | 'kickoff' | 'summary'): Html =>
    toggle({ label, checked: o[key], change: call('_zvsEv', key, checked) });
  return html`${typed('Emails come from', 'fromName', o)}${typed('Replies go to', 'replyTo', o, 'Empty: to you')}
    ${kit.lbl('Who is invited')}${people}${searchBox(view, 'inv', 'Invite somebody', add)}${stage().go(fromList)}
    ${choices && (choices.length > 0 ? choices : empty({ text: 'You have no lists yet.' }))}
    ${mark('Send the invite right away', 'inviteNow')}${mark('Tell the team when it is live, each with their own link', 'kickoff')}
    ${setup?.canSummarize && mark('Send the team a summary each morning', 'summary')}`;
}

const steps = ['When and where', 'The team and the page', 'The invitations', 'Here’s what happens', 'Done'];

on._zvsView<EvView>('ev', {
  hasBox: () => false,
  draw(view) {
    const [kit, at] = [on._zvsWizKit, stage()];
    const { step, made, parts = [], o } = view;
    const head = kit.head('An event', o.name, steps, step, '_zvsEvStep');
    if (made && step === 5) {
      const page = made.url ? [kit.btn(at, 'See the page', call('_zvsLink', made.url))] : [];
      const open = kit.btn(at, 'Open the event', call('_zvsRec', made.type, made.id), true);
      return html`${head}${kit.done(at, 'The event is set up', parts, [open, ...page, kit.btn(at, 'Back to Start', call('_zvsHome'))])}`;
    }
    const draw = [whenStep, pageStep, inviteStep][step - 1];
    const press = step === 4 ? call('_zvsEvGo') : call('_zvsEvStep', step + 1);
    const body = draw ? draw(view) : kit.what(evHappens(view));
    const card = kit.card(
      at,
      html`${kit.h2(at, steps[step - 1]!)}${body}${kit.nav(at, view, step - 1, press, step === 4 ? 'Set it up' : 'Continue', '_zvsEvStep')}`,
    );
    return at.besides(head, card, html`<iframe id="zvsEvPrev" title="The registration page" sandbox="allow-same-origin"></iframe>`);
  },
  after: evPrevPaint,
});
