// The walk that makes a Work Zone for one person: who, which accounts, their role, and how they hear of changes.
import { nameFromAddress } from '#core/shared/header-addresses.ts';
import { holds } from '#core/shared/searched.ts';
import { ask } from '#core/page/ask.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, iconButton, openDialog, pill, radio, row, sectionHead, waitingRows } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import type { Notify } from '#zones/hub/shared/work-zone.ts';
import { sendInvites } from '#zones/mails/shared/invite-routes.ts';
import { guessRole, roleNames, type PickedRole } from '../../shared/role.ts';
import { findAccounts, getWorkZone, setUpWorkZone, workZonePeople, type Candidate } from '../../shared/routes.ts';
import { isAddress, personKey, typedPerson, type TypedPerson } from '../../shared/rules.ts';
import { byId, notSent, tell, whyNothing } from '../tell.ts';

interface Added {
  id: string;
  name: string;
  tell: string;
  /** It was on the person's page already. */
  had?: boolean;
}
interface Walk {
  step: number;
  people?: Candidate[];
  /** Done once the people are there. */
  reading?: Promise<void>;
  q: string;
  person?: Candidate;
  other: TypedPerson;
  /** By account of the person's teams: whether it is ticked. */
  team: { [cid: string]: boolean };
  added: Added[];
  /** Accounts of the person's page that go off it. */
  leftOut: string[];
  role: PickedRole;
  notify: Notify;
  busy: boolean;
  err: string;
  done?: { id: string; link: string; title: string; email: string; accounts: number; roomId: string };
}

const titles = ['Who is the page for?', 'Which accounts are on it?', 'What do they do with it?', 'How do they hear of changes?'];
const mostFound = 8;
const mostPeople = 60;
const notifyWords: Record<Notify, string> = {
  updates: 'An email when something changes, never more than one every four hours',
  daily: 'One email on a weekday morning, when something changed',
  off: 'No emails; they look when they want to',
};

/** One walk at a time; nothing while the dialog is closed. */
let walk: Walk | undefined;

const fresh = (): Walk => ({
  step: 0,
  q: '',
  other: { name: '', email: '', title: '' },
  team: {},
  added: [],
  leftOut: [],
  role: 'other',
  notify: 'updates',
  busy: false,
  err: '',
});

function pick(state: Walk, person: Candidate): void {
  const { accounts, zoneId, onPage = [], role, notify, title } = person;
  const ofTeam = new Set(accounts.map(({ id }) => id));
  const isOn = (id: string): boolean => !zoneId || onPage.some((one) => one.id === id);
  Object.assign(state, {
    person,
    team: Object.fromEntries(accounts.map(({ id }) => [id, isOn(id)])),
    added: onPage.filter(({ id }) => !ofTeam.has(id)).map(({ id, name }): Added => ({ id, name, tell: '', had: true })),
    leftOut: [],
    role: role && Object.hasOwn(roleNames, role) ? role : guessRole(title),
    notify: notify ?? 'updates',
  });
}

function personRow({ email, name, title, accounts, zoneId, live }: Candidate, isPicked: boolean): Html {
  const mark = zoneId && pill(live ? 'HAS A PAGE' : 'PAGE, UNPUBLISHED', live ? 'green' : 'muted');
  const id = `wzw-${email}`;
  return html`<div class="wz-pick">${radio({ name: 'wzwWho', value: email, label: '', checked: isPicked, change: call('_wzwPick', email), more: { id, 'aria-label': name || email } })}
    <label class="grow" for="${id}"><b>${name || email}</b>${title && html` <span class="muted">${title}</span>`}<br /><span class="sm muted">${email} · on ${counted(accounts.length, 'account team')}</span></label>${mark}</div>`;
}

function peopleList({ people = [], q, person }: Walk): Html {
  const found = people.filter(({ name, email, title }) => holds(`${name} ${email} ${title}`, q.trim()));
  const isPicked = (one: Candidate): boolean => one.email === person?.email;
  // Whoever is picked is seen.
  const shown = found.filter((one, at) => at < mostPeople || isPicked(one));
  const more = found.length - shown.length;
  return found.length
    ? html`${shown.map((one) => personRow(one, isPicked(one)))}${more > 0 && html`<p class="hint">${more} more. Type more of the name.</p>`}`
    : empty({ text: q.trim() ? 'Nobody by that name. Type them in below.' : 'Nobody is on an account team yet. Type somebody in below.' });
}

function whoStep(state: Walk): Html {
  const { people, q, other } = state;
  const typed = (key: keyof Walk['other'], label: string, type = 'text'): Html =>
    field({ label, type, value: other[key], input: call('_wzwOther', key, value) });
  return html`${field({ label: 'Find somebody', bare: true, type: 'search', value: q, input: call('_wzwSift', value), more: { autofocus: true, placeholder: 'Find somebody' } })}
    <div id="wzwPeople" class="wz-list">${people ? peopleList(state) : waitingRows({ title: 'Reading your teams…', rows: 4 })}</div>
    ${sectionHead({ title: 'Somebody else' })}<div id="wzwOther">${typed('name', 'Name')}${typed('email', 'Email', 'email')}${typed('title', 'Job title')}</div>`;
}

function accountsStep({ person, team, added }: Walk): Html {
  const ofTeam = (person?.accounts ?? []).toSorted((a, b) => a.name.localeCompare(b.name));
  const ticks = ofTeam.map(({ id, name }) => checkbox({ label: name, checked: team[id], change: call('_wzwTick', id, checked) }));
  const hand = added.map(
    ({ id, name, tell: note }) =>
      html`<div class="wz-pick"><b class="grow cut">${name}</b>${field({ label: `What you would tell them about ${name}`, bare: true, value: note, input: call('_wzwTell', id, value), more: { placeholder: 'A note to them' } })}
        ${iconButton({ label: `Leave out ${name}`, icon: 'close', small: true, press: call('_wzwAccount', id) })}</div>`,
  );
  return html`${ticks.length > 0 && html`${sectionHead({ title: `Where ${phrase('', firstNameOf(person?.name ?? ''), ' is') || 'they are'} on the team`, count: ticks.length })}<div class="wz-list wz-ticks">${ticks}</div>`}
    ${sectionHead({ title: 'More accounts' })}${hand}
    ${field({ label: 'Add an account', bare: true, type: 'search', input: call('_wzwFind', value), more: { id: 'wzwQ', placeholder: 'Search your accounts' } })}<div id="wzwFound"></div>`;
}

function choiceStep<Key extends string>(name: 'role' | 'notify', words: Record<Key, string>, picked: string): Html {
  const options = Object.entries<string>(words);
  return html`${options.map(([key, label]) => html`<div>${radio({ name: `wzw-${name}`, value: key, label, checked: key === picked, change: call('_wzwSet', name, key) })}</div>`)}`;
}

function doneScreen({ link, email, accounts, title }: NonNullable<Walk['done']>): Html {
  const copy = button({ label: 'Copy', icon: 'copy', small: true, press: call('_roomCopyLink', link) });
  return html`<p><b>${title}</b> is live, with ${counted(accounts, 'account')}. It keeps itself current from your records.</p>
    ${field({ label: 'The link', value: link, end: copy, more: { readonly: true } })}
    <div class="wz-foot">${button({ label: `Send ${email} the invite`, icon: 'send', kind: 'primary', press: call('_wzwInvite', element) })}</div>`;
}

function body(state: Walk): Html {
  if (state.done) return doneScreen(state.done);
  if (state.step === 0) return whoStep(state);
  if (state.step === 1) return accountsStep(state);
  if (state.step === 2)
    return html`<p class="hint">The page is written for their role. A partner’s has no amounts and no words of emails.</p>${choiceStep('role', roleNames, state.role)}`;
  return choiceStep('notify', notifyWords, state.notify);
}

function draw(): void {
  const place = byId('wzwBody');
  if (!place || !walk) return;
  const { step, busy, err, done } = walk;
  place.innerHTML =
    html`${!done && html`<p class="sm muted">Step ${step + 1} of ${titles.length}</p><h3>${titles[step]}</h3>`}${err && html`<p class="late" role="alert">${err}</p>`}${body(walk)}`.text;
  place.inert = busy;
  const [back, next] = [byId<HTMLButtonElement>('wzwBack'), byId<HTMLButtonElement>('wzwNext')];
  if (back) Object.assign(back, { hidden: step === 0 || done !== undefined, disabled: busy });
  if (next) Object.assign(next, { hidden: done !== undefined, disabled: busy, textContent: step === 3 ? 'Publish the page' : 'Next' });
  place.querySelector<HTMLElement>('[autofocus]')?.focus();
}

export async function openWalk(email: string): Promise<void> {
  byId<HTMLDialogElement>('wzWalk')?.close();
  const mine = fresh();
  walk = mine;
  const dialog = openDialog({
    id: 'wzWalk',
    title: 'New Work Zone',
    width: 620,
    body: html`<div id="wzwBody"></div>`,
    actions: html`${button({ label: 'Back', press: call('_wzwGo', -1), more: { id: 'wzwBack' } })}<span class="grow"></span>
      ${button({ label: 'Close', press: call('_dialogClose', element) })}${button({ label: 'Next', kind: 'primary', press: call('_wzwGo', 1), more: { id: 'wzwNext' } })}`,
    closed: () => {
      if (walk === mine) walk = undefined;
    },
  });
  keepsTyped(dialog, () => !mine.done && [...Object.values(mine.other), ...mine.added.map((one) => one.tell)].some(Boolean));
  draw();
  await (mine.reading = readPeople(mine, email));
}

async function readPeople(mine: Walk, email: string): Promise<void> {
  const answer = await ask(workZonePeople, {});
  if (walk !== mine) return;
  mine.people = answer.ok ? answer.people : [];
  if (!answer.ok) mine.err = answer.error;
  const given = mine.people.find((one) => one.email === personKey(email));
  if (given) pick(mine, given);
  // Whoever types somebody in meanwhile goes on typing.
  if (mine.err) draw();
  else _wzwSift(mine.q);
}

export function _wzwSift(text: string): void {
  if (!walk) return;
  walk.q = text;
  const list = byId('wzwPeople');
  if (list && walk.people) list.innerHTML = peopleList(walk).text;
}

/** Whoever is picked takes the place of somebody who was typed. */
export function _wzwPick(email: string): void {
  const person = walk?.people?.find((one) => one.email === email);
  if (!walk || !person) return;
  pick(walk, person);
  walk.other = fresh().other;
  for (const box of document.querySelectorAll<HTMLInputElement>('#wzwOther input')) box.value = '';
}

/** And the other way round; somebody who was typed and looked at before keeps what was chosen for them. */
export function _wzwOther(key: 'name' | 'email' | 'title', text: string): void {
  if (!walk) return;
  if (walk.person && !walk.other.email.trim()) {
    delete walk.person;
    _wzwSift(walk.q);
  }
  walk.other[key] = text;
}

export function _wzwTick(cid: string, isOn: boolean): void {
  if (walk) walk.team[cid] = isOn;
}

export function _wzwTell(cid: string, text: string): void {
  const account = walk?.added.find(({ id }) => id === cid);
  if (account) account.tell = text;
}

export function _wzwAccount(cid: string): void {
  if (!walk) return;
  if (walk.added.some(({ id, had }) => had && id === cid)) walk.leftOut.push(cid);
  walk.added = walk.added.filter(({ id }) => id !== cid);
  draw();
}

export function _wzwSet(name: 'role' | 'notify', key: string): void {
  if (walk) Object.assign(walk, { [name]: key });
}

const searching = typedSearch(
  220,
  (q) => ask(findAccounts, { q }),
  (answer, text) => {
    const place = byId('wzwFound');
    if (!place || !walk) return;
    const known = new Set([...walk.added.map(({ id }) => id), ...Object.keys(walk.team)]);
    const found = answer.ok ? answer.companies.filter(({ id }) => !known.has(id)).slice(0, mostFound) : [];
    const add = (id: string, name: string): Html => button({ label: '+ Add', small: true, kind: 'line', press: call('_wzwPut', id, name) });
    place.innerHTML =
      html`${found.length ? found.map(({ id, name, domain }) => row({ title: name, detail: domain, actions: add(id, name) })) : html`<p class="hint">${answer.ok ? `No other account matches “${text}”.` : answer.error}</p>`}`.text;
  },
);

export function _wzwFind(typed: string): void {
  const text = typed.trim();
  if (text.length >= 2) return searching.search(text);
  searching.cancel();
  byId('wzwFound')?.replaceChildren();
}

export function _wzwPut(id: string, name: string): void {
  if (!walk || walk.added.some((one) => one.id === id)) return;
  walk.added.push({ id, name, tell: '' });
  draw();
  byId('wzwQ')?.focus();
}

/** Somebody typed by hand counts before the list. */
function chosen({ other, person, people = [] }: Walk): Candidate | string {
  const typed = typedPerson(other);
  if (!typed.email) return person ?? (other.name ? 'Type their email address too.' : 'Pick somebody, or type them in.');
  if (!isAddress(typed.email)) return 'That does not look like an email address.';
  const known = people.find((one) => one.email === typed.email);
  // Some teams list an address alone.
  return {
    accounts: [],
    ...known,
    email: typed.email,
    name: known?.name || typed.name || nameFromAddress(typed.email),
    title: known?.title || typed.title,
  };
}

/** Why the walk can't go on from here; empty when it can. */
function stepError(state: Walk): string {
  if (state.step === 0) {
    const who = chosen(state);
    if (typeof who === 'string') return who;
    if (state.person?.email !== who.email) pick(state, who);
    // A name that was corrected after a look at the next step counts.
    else Object.assign(state.person, { name: who.name, title: who.title });
    return '';
  }
  const hasAccounts = state.added.length > 0 || Object.values(state.team).some(Boolean);
  return state.step === 1 && !hasAccounts ? 'A page needs at least one account.' : '';
}

async function publish(state: Walk): Promise<void> {
  const { person, team, added, leftOut, role, notify } = state;
  if (!person) return;
  Object.assign(state, { busy: true, err: '' });
  draw();
  const progress = on.zvProgress.open({
    title: `Making ${firstNameOf(person.name) || person.email}’s page`,
    msg: 'Writing the page from the record…',
  });
  on.zvProgress.stages(progress, [
    [900, 'Reading the accounts…', 25],
    [2600, 'Writing the page…', 55],
    [5000, 'Sending the page up…', 80],
    [9000, 'Still sending — the first build writes the summaries, so it takes a moment…', 90],
  ]);
  // An account of their teams that was once left out comes back only when it is put on the page.
  const back = person.zoneId ? Object.keys(team).filter((cid) => team[cid] && !person.onPage?.some(({ id }) => id === cid)) : [];
  const answer = await ask(setUpWorkZone, {
    person: { email: person.email, name: person.name, title: person.title, role, outside: role === 'partner' },
    accounts: [
      ...added.map(({ id, tell: note }) => ({ cid: id, ...((note || !person.zoneId) && { tell: note }) })),
      ...back.map((cid) => ({ cid })),
    ],
    excluded: [...Object.keys(team).filter((cid) => !team[cid]), ...leftOut],
    notify,
  });
  state.busy = false;
  if (answer.ok) {
    progress.done('The page is live.');
    const { id, link, title, email, accounts, roomId } = answer;
    state.done = { id, link, title, email: email || person.email, accounts, roomId };
  } else {
    progress.fail(`Could not publish: ${answer.error || 'failed'}`);
    state.err = answer.error || 'The page could not be published.';
  }
  if (walk === state) draw();
}

/** Back, or on; on from the last step publishes. */
export async function _wzwGo(dir: number): Promise<void> {
  const mine = walk;
  if (!mine || mine.busy) return;
  // Whether somebody who was typed has a page already must be known.
  mine.busy = true;
  await mine.reading;
  mine.busy = false;
  if (walk !== mine) return;
  mine.err = dir > 0 ? stepError(mine) : '';
  if (mine.err) return draw();
  if (dir > 0 && mine.step === titles.length - 1) return publish(mine);
  mine.step = Math.max(0, mine.step + (dir < 0 ? -1 : 1));
  draw();
}

export async function _wzwInvite(pressed: HTMLButtonElement): Promise<void> {
  const { done } = walk ?? {};
  if (!done) return;
  pressed.disabled = true;
  const zone = await ask(getWorkZone, { id: done.id });
  const [ref] = (zone.ok && Object.entries(zone.content.viewers ?? {}).find(([, one]) => one.email === personKey(done.email))) || [];
  const id = (zone.ok && zone.zone.roomId) || done.roomId;
  if (!ref || !id) {
    pressed.disabled = false;
    return tell('info', 'Copy the link instead', 'The invite is not ready yet. Copy the link and send it yourself.');
  }
  const answer = await ask(sendInvites, { id, refs: [ref], resend: true });
  if (answer.ok && answer.sent) {
    pressed.textContent = 'Sent';
    return tell('success', 'Sent', `To ${done.email}.`);
  }
  pressed.disabled = false;
  tell('error', 'Not sent', answer.ok ? whyNothing(answer) : answer.error || notSent);
}
