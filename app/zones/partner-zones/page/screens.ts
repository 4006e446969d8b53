import { ask } from '#core/page/ask.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import {
  button,
  checkbox,
  empty,
  field,
  openDialog,
  pill,
  radio,
  row,
  sectionHead,
  textArea,
  tryAgain,
  waitingRows,
} from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { counted } from '#core/shared/counted.ts';
import type { Notify } from '#zones/hub/shared/work-zone.ts';
import { sendInvites } from '#zones/mails/shared/invite-routes.ts';
import { findAccounts, getWorkZone } from '#zones/work-zones/shared/routes.ts';
import { isAddress, personKey } from '#zones/work-zones/shared/rules.ts';
import {
  isShown,
  listPartners,
  partnerStatus,
  partsOfPage,
  setUpPartner,
  type MadePage,
  type PagePart,
  type PartnerPerson,
  type PartnerRow,
  type PartnerSetup,
  type PartnerStatus,
} from '../shared/partner-zone.ts';

type Person = PartnerPerson & { ofPartner?: boolean };
interface Walk {
  pid: string;
  step: number;
  st?: PartnerStatus;
  off: { [cid: string]: boolean };
  on: { [email: string]: boolean };
  extra: Person[];
  add: { name: string; email: string; title: string };
  tell: string;
  notify: Notify;
  share: { [cid: string]: { [key: string]: boolean } };
  show: { [part: string]: boolean };
  added: { cid: string; name: string; on: boolean }[];
  addQ: string;
  addHits: { id: string; name: string }[];
  busy: boolean;
  err: string;
  done?: { pages: MadePage[]; accounts: number };
}
const titles = ['Who gets a page?', 'Which accounts are on it?', 'What else may they see?', 'A word with it'];
const notifyWords: Record<Notify, string> = {
  updates: 'An email when something changes',
  daily: 'One email a day',
  off: 'No emails',
};
const byId = <Found extends HTMLElement>(id: string): Found | null => document.getElementById(id) as Found | null;
let walk: Walk | undefined;

// The list of partners

let list: { q: string; rows?: PartnerRow[]; err: string } | undefined;

function drawList(): void {
  const place = byId('zvPzList');
  if (!place || !list) return;
  const { rows, q, err } = list;
  const found = rows?.filter(({ name }) => name.toLowerCase().includes(q.trim().toLowerCase()));
  const one = ({ id, name, accounts, people, live }: PartnerRow): Html =>
    row({
      title: name,
      detail: `${counted(accounts, 'account')} · ${counted(people, 'person', 'people')} with an address`,
      press: call('_zvPartnerZone', id),
      actions: html`${live > 0 && pill(`${live} LIVE`, 'green')}`,
    });
  place.innerHTML = (
    err
      ? empty({ text: err, alert: true, action: tryAgain(call('_zvPartnerZonePick')) })
      : !found
        ? waitingRows({ title: 'Reading your partners…', rows: 4 })
        : html`${found.length ? found.map(one) : empty({ text: rows?.length ? 'No partner of that name.' : 'You have no partners on file yet. Add one under Partners.' })}`
  ).text;
}

export async function openList(): Promise<void> {
  byId<HTMLDialogElement>('zvPzPick')?.close();
  const mine = { q: '', err: '' };
  list = mine;
  openDialog({
    id: 'zvPzPick',
    title: 'New Partner Zone',
    width: 560,
    body: html`${field({ label: 'Find a partner', bare: true, type: 'search', input: call('_zvPzSift', value), more: { placeholder: 'Find a partner', autofocus: true } })}<div id="zvPzList" class="pz-list"></div>`,
    actions: button({ label: 'Close', kind: 'line', press: call('_dialogClose', element) }),
    closed: () => {
      if (list === mine) list = undefined;
    },
  });
  drawList();
  const answer = await ask(listPartners, {}).catch(() => undefined);
  if (list !== mine) return;
  if (answer?.ok) Object.assign(mine, { rows: answer.partners });
  else mine.err = answer?.error || 'Could not read your partners.';
  drawList();
}

export function _zvPzSift(text: string): void {
  if (list) list.q = text;
  drawList();
}

// The walk

const peopleOf = ({ st, extra }: Walk): Person[] => [...(st?.people ?? []), ...extra];

function peopleStep(state: Walk): Html {
  const { on: ticked, add } = state;
  const one = ({ email, name, title, ofPartner }: Person): Html =>
    html`<div class="pz-line">${checkbox({ label: name || email, checked: ticked[email], disabled: !email, change: call('_zvPzTick', 'on', email, checked) })}
      <span class="grow muted cut">${[title, email || 'no email address on file'].filter(Boolean).join(' · ')}</span>${ofPartner && pill('HAS THE PAGE', 'green')}</div>`;
  const typed = (key: keyof Walk['add'], label: string, type = 'text'): Html =>
    field({ label, type, value: add[key], input: call('_zvPzType', key, value) });
  const people = peopleOf(state);
  return html`<div class="pz-list">${people.length ? people.map(one) : empty({ text: 'Nobody of theirs is on file yet. Type somebody in below.' })}</div>
    ${sectionHead({ title: 'Somebody else' })}${typed('name', 'Name')}${typed('email', 'Work email', 'email')}${typed('title', 'Job title')}
    <div class="pz-foot"><span class="grow"></span>${button({ label: 'Add them', kind: 'line', small: true, press: call('_zvPzAdd') })}</div>`;
}

function hitsHtml({ addQ, addHits }: Walk): Html {
  if (addQ.trim().length < 2) return html``;
  return addHits.length
    ? html`${addHits.map(({ id, name }) => row({ title: name, actions: button({ label: '+ Add', small: true, kind: 'line', press: call('_zvPzPut', id, name) }) }))}`
    : html`<p class="hint">No other account matches.</p>`;
}

function accountsStep(state: Walk): Html {
  const { st, off, added, addQ } = state;
  const accounts = st?.accounts ?? [];
  const one = ({ cid, name, deals, open }: NonNullable<PartnerStatus['accounts']>[number]): Html =>
    html`<div class="pz-line">${checkbox({ label: name, checked: !off[cid], change: call('_zvPzTick', 'off', cid, checked) })}<span class="grow muted cut">${deals.join(', ')}</span>${open && pill('OPEN DEAL', 'green')}</div>`;
  return html`<p class="hint">These follow by themselves: an account that you come to work with them later joins the page unasked.</p>
    <div class="pz-list">${accounts.length ? accounts.map(one) : empty({ text: 'No deal or account is joined to this partner yet.' })}</div>
    ${sectionHead({ title: 'More accounts' })}${added.map(({ cid, name, on: isOn }) => html`<div class="pz-line">${checkbox({ label: name, checked: isOn, change: call('_zvPzTick', 'added', cid, checked) })}</div>`)}
    ${field({ label: 'Add an account', bare: true, type: 'search', value: addQ, input: call('_zvPzAcctFind', value), more: { id: 'zvPzQ', placeholder: 'Search your accounts' } })}<div id="zvPzHits">${hitsHtml(state)}</div>`;
}

/** The accounts that go onto the page. */
function chosen({ st, off, added }: Walk): { cid: string; name: string }[] {
  return [...(st?.accounts ?? []).filter(({ cid }) => !off[cid]), ...added.filter((one) => one.on)];
}

function partsStep(state: Walk): Html {
  const { st, share, show } = state;
  const page = (Object.keys(partsOfPage) as PagePart[]).map(
    (part) =>
      html`<div class="pz-line">${checkbox({ label: partsOfPage[part], checked: show[part], change: call('_zvPzTick', 'show', part, checked) })}</div>`,
  );
  const zones = chosen(state).flatMap(({ cid, name }) => {
    const offer = st?.offer?.[cid];
    if (!offer) return [];
    const parts = offer.blocks.map(
      ({ key, title, what, money }) =>
        html`<div class="pz-line">${checkbox({ label: title, checked: share[cid]?.[key], change: call('_zvPzShare', cid, key, checked) })}<span class="grow muted cut">${what !== title && what}</span>${money && html`<span title="Amounts never reach a partner’s page">${pill('PRICES LEFT OUT', 'amber')}</span>`}</div>`,
    );
    return html`<p class="strong">${name}</p><div class="pz-parts">${parts}</div>`;
  });
  return html`<p class="hint">They never see amounts of money, nor a word of your mail.</p>${page}
    ${sectionHead({ title: 'From the customers’ own zones' })}${zones.length ? html`<div class="pz-list">${zones}</div>` : empty({ text: 'None of these accounts has a zone with parts to share.' })}`;
}

function lastStep({ tell, notify }: Walk): Html {
  return html`${textArea({ label: 'What you would tell them about each account', over: true, rows: 3, value: tell, more: { id: 'zvPzTell', maxlength: 600, oninput: call('_zvPzSet', 'tell', value) } })}
    ${sectionHead({ title: 'How they hear of changes' })}${Object.entries(notifyWords).map(([key, label]) => html`<div>${radio({ name: 'zvPzNotify', value: key, label, checked: key === notify, change: call('_zvPzSet', 'notify', key) })}</div>`)}`;
}

function doneScreen({ pages, accounts }: NonNullable<Walk['done']>): Html {
  const one = ({ id, name, email, url, error }: MadePage): Html =>
    row({
      title: name || email,
      detail: error || email,
      actions: url
        ? html`${button({ label: 'Open', small: true, press: call('_zvPzOpen', id) })}${button({ label: 'Send the link', small: true, kind: 'line', press: call('_zvPzInvite', id, email, element) })}`
        : html`${pill('NOT PUBLISHED', 'red')}`,
    });
  return html`<p>${counted(pages.filter(({ url }) => url).length, 'page')} with ${counted(accounts, 'account')}. They keep themselves current from your records.</p>${pages.map(one)}`;
}

const steps = [peopleStep, accountsStep, partsStep, lastStep];

function draw(): void {
  const place = byId('zvPzBody');
  if (!place || !walk) return;
  const { step, st, busy, err, done } = walk;
  if (!st && err) {
    place.innerHTML = empty({ text: err, alert: true, action: tryAgain(call('_zvPartnerZone', walk.pid)) }).text;
    return;
  }
  const body = done ? doneScreen(done) : st ? steps[step]!(walk) : waitingRows({ title: 'Reading the partner…', rows: 5 });
  place.innerHTML =
    html`${!done && st && html`<p class="sm muted">Step ${step + 1} of ${titles.length}</p><h3>${titles[step]}</h3>`}${err && html`<p class="late" role="alert">${err}</p>`}${body}`.text;
  place.inert = busy;
  const [back, next] = [byId<HTMLButtonElement>('zvPzBack'), byId<HTMLButtonElement>('zvPzNext')];
  if (back) Object.assign(back, { hidden: step === 0 || done !== undefined, disabled: busy });
  const label = busy ? 'Publishing…' : step < titles.length - 1 ? 'Next' : 'Publish the pages';
  if (next) Object.assign(next, { hidden: done !== undefined || !st, disabled: busy, textContent: label });
}

export async function open(pid: string): Promise<void> {
  byId<HTMLDialogElement>('zvPzPick')?.close();
  byId<HTMLDialogElement>('zvPzWalk')?.close();
  const mine: Walk = {
    pid,
    step: 0,
    off: {},
    on: {},
    extra: [],
    add: { name: '', email: '', title: '' },
    tell: '',
    notify: 'updates',
    share: {},
    show: {},
    added: [],
    addQ: '',
    addHits: [],
    busy: false,
    err: '',
  };
  walk = mine;
  const dialog = openDialog({
    id: 'zvPzWalk',
    title: 'Partner Zone',
    width: 640,
    body: html`<div id="zvPzBody"></div>`,
    actions: html`${button({ label: 'Back', press: call('_zvPzGo', -1), more: { id: 'zvPzBack' } })}<span class="grow"></span>
      ${button({ label: 'Close', press: call('_dialogClose', element) })}${button({ label: 'Next', kind: 'primary', press: call('_zvPzGo', 1), more: { id: 'zvPzNext' } })}`,
    closed: () => {
      if (walk === mine) walk = undefined;
    },
  });
  const isTyped = (): boolean => [...Object.values(mine.add), ...mine.extra].some(Boolean) || mine.tell !== (mine.st?.tell ?? '');
  keepsTyped(dialog, () => !mine.done && isTyped());
  draw();
  const st = await ask(partnerStatus, { partnerId: pid }).catch(() => undefined);
  if (walk !== mine) return;
  if (!st?.ok) {
    mine.err = st?.error || 'Could not read the partner.';
    return draw();
  }
  const { people = [], live, excluded = [], added = [], tell = '', notify = 'updates', share = {}, show } = st;
  Object.assign(mine, { st, tell, notify });
  mine.off = Object.fromEntries(excluded.map((cid) => [cid, true]));
  // Afterwards only those who have the page already.
  mine.on = Object.fromEntries(people.map(({ email, ofPartner }) => [email, email !== '' && (live ? ofPartner : true)]));
  mine.added = added.map((one) => ({ ...one, on: true }));
  mine.show = Object.fromEntries((Object.keys(partsOfPage) as PagePart[]).map((part) => [part, isShown(part, show)]));
  mine.share = Object.fromEntries(Object.entries(share).map(([cid, keys]) => [cid, Object.fromEntries(keys.map((key) => [key, true]))]));
  draw();
}

export function _zvPzTick(what: 'on' | 'off' | 'show' | 'added', key: string, isOn: boolean): void {
  if (!walk) return;
  if (what === 'added') for (const one of walk.added) if (one.cid === key) one.on = isOn;
  if (what !== 'added') walk[what][key] = what === 'off' ? !isOn : isOn;
}
export function _zvPzShare(cid: string, key: string, isOn: boolean): void {
  if (walk) (walk.share[cid] ??= {})[key] = isOn;
}
export function _zvPzType(key: 'name' | 'email' | 'title', text: string): void {
  if (walk) walk.add[key] = text;
}
export function _zvPzSet(key: 'tell' | 'notify', text: string): void {
  if (walk) Object.assign(walk, { [key]: text });
}

export function _zvPzAdd(): void {
  if (!walk) return;
  const email = personKey(walk.add.email);
  if (!isAddress(email)) {
    walk.err = 'Enter their work email address: it is what they sign in with.';
    return draw();
  }
  if (!peopleOf(walk).some((one) => one.email === email))
    walk.extra.push({ id: '', name: walk.add.name.trim() || (email.split('@')[0] ?? ''), title: walk.add.title.trim(), email });
  walk.on[email] = true;
  Object.assign(walk, { add: { name: '', email: '', title: '' }, err: '' });
  draw();
}

const searching = typedSearch(
  220,
  (q) => ask(findAccounts, { q }),
  (answer, text) => {
    if (!walk || walk.addQ.trim() !== text) return;
    const known = new Set([...(walk.st?.accounts ?? []), ...walk.added].map(({ cid }) => cid));
    walk.addHits = answer.ok ? answer.companies.filter(({ id }) => !known.has(id)).slice(0, 8) : [];
    showHits();
  },
);
/** The search box itself stays as it is, with its caret. */
function showHits(): void {
  const place = byId('zvPzHits');
  if (place && walk) place.innerHTML = hitsHtml(walk).text;
}

export function _zvPzAcctFind(text: string): void {
  if (!walk) return;
  walk.addQ = text;
  if (text.trim().length >= 2) return searching.search(text.trim());
  searching.cancel();
  walk.addHits = [];
  showHits();
}

export function _zvPzPut(cid: string, name: string): void {
  if (!walk || walk.added.some((one) => one.cid === cid)) return;
  walk.added.push({ cid, name, on: true });
  Object.assign(walk, { addQ: '', addHits: [] });
  draw();
  byId('zvPzQ')?.focus();
}

function stepError(state: Walk): string {
  if (state.step === 0) {
    if (state.add.email.trim()) return 'Press Add them first, or empty the address.';
    return peopleOf(state).some(({ email }) => state.on[email]) ? '' : 'Tick at least one person.';
  }
  return state.step === 1 && !chosen(state).length ? 'A page needs at least one account.' : '';
}

function setupOf(state: Walk): PartnerSetup {
  const { pid, st, off, on: ticked, tell, notify, share, show, added } = state;
  const keysOf = (cid: string): string[] => (st?.offer?.[cid]?.blocks ?? []).flatMap(({ key }) => (share[cid]?.[key] ? key : []));
  return {
    partnerId: pid,
    people: peopleOf(state).flatMap(({ id, name, title, email }) => (ticked[email] ? { ...(id && { id }), name, title, email } : [])),
    excluded: Object.keys(off).filter((cid) => off[cid]),
    tell,
    notify,
    share: Object.fromEntries(chosen(state).flatMap(({ cid }) => (keysOf(cid).length ? [[cid, keysOf(cid)]] : []))),
    show,
    extra: added.filter((one) => one.on).map(({ cid }) => cid),
  };
}

/** Back, or on; on from the last step publishes. */
export async function _zvPzGo(direction: number): Promise<void> {
  const mine = walk;
  if (!mine || mine.busy) return;
  mine.err = direction > 0 ? stepError(mine) : '';
  if (mine.err) return draw();
  if (direction < 0 || mine.step < titles.length - 1) {
    mine.step = Math.max(0, mine.step + (direction < 0 ? -1 : 1));
    return draw();
  }
  mine.busy = true;
  draw();
  const answer = await ask(setUpPartner, setupOf(mine)).catch((error: Error) => ({ ok: false as const, error: error.message }));
  mine.busy = false;
  if (answer.ok) mine.done = answer;
  else mine.err = answer.error || 'Could not publish.';
  if (walk === mine) draw();
}

export async function _zvPzOpen(id: string): Promise<void> {
  byId<HTMLDialogElement>('zvPzWalk')?.close();
  await on._wzOpen(id);
}

export async function _zvPzInvite(id: string, email: string, pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const zone = await ask(getWorkZone, { id });
  const [ref] = (zone.ok && Object.entries(zone.content.viewers ?? {}).find(([, viewer]) => personKey(viewer.email) === email)) || [];
  const answer = zone.ok && ref ? await ask(sendInvites, { id: zone.zone.roomId ?? '', refs: [ref], resend: true }) : undefined;
  const isSent = answer?.ok === true && answer.sent > 0;
  pressed.disabled = isSent;
  if (isSent) pressed.textContent = 'Sent';
  const why = answer?.ok ? answer.errors.map(({ error }) => error).join('; ') : answer?.error;
  if (!isSent) on.showToast({ kind: 'error', title: 'Not sent', msg: why || 'Open the page and copy the link.' });
}
