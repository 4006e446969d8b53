/** The walk that makes pages for the people of a partner. */
import { nameFromAddress } from '#core/shared/header-addresses.ts';
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, empty, openDialog, tryAgain, waitingRows } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { sendInvites } from '#zones/mails/shared/invite-routes.ts';
import { findAccounts, getWorkZone } from '#zones/work-zones/shared/routes.ts';
import { isAddress, personKey, typedPerson } from '#zones/work-zones/shared/rules.ts';
import { isShown, partnerStatus, partsOfPage, setUpPartner, type PagePart, type PartnerSetup } from '../shared/partner-zone.ts';
import { type Walk, titles, byId, peopleOf, hitsHtml, chosen, doneScreen, steps } from './steps.ts';

let walk: Walk | undefined;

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
    html`${!done && st && html`<p class="sm muted">${st.partner.name} · Step ${step + 1} of ${titles.length}</p><h3>${titles[step]}</h3>`}${err && html`<p class="late" role="alert">${err}</p>`}${body}`.text;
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
  let begun = JSON.stringify(setupOf(mine));
  keepsTyped(dialog, () => !mine.done && (Object.values(mine.add).some(Boolean) || JSON.stringify(setupOf(mine)) !== begun));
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
  begun = JSON.stringify(setupOf(mine));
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
  const { email, name, title } = typedPerson(walk.add);
  if (!isAddress(email)) {
    walk.err = 'Enter their work email address: it is what they sign in with.';
    return draw();
  }
  if (!peopleOf(walk).some((one) => one.email === email))
    walk.extra.push({ id: '', name: name || nameFromAddress(email) || email.replace(/@.*/, ''), title, email });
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
  if (state.step === 0) return peopleOf(state).some(({ email }) => state.on[email]) ? '' : 'Tick at least one person.';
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
  // Whoever is typed is meant, also without a press on the button there.
  if (direction > 0 && mine.step === 0 && mine.add.email.trim()) {
    _zvPzAdd();
    if (mine.err) return;
  }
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
