/** The showings of a home: those that other agents book, and how they get in. */
import { ask } from '#core/page/ask.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, iconButton, row, sectionHead, textArea } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import type { Listing } from '#packs/homes/shared/home-records.ts';
import { manageAgent, type OwnListing } from '#packs/homes/shared/listing-agents.ts';
import { bookShowing, changeShowing, type DayRow } from '../../shared/listing-showings.ts';
import { wasShown } from '../../shared/stops.ts';
import './listing.css';

/** By listing, its agent as the card shows them. */
export const _lsAgentOf: { [listingId: string]: { id: string; name: string; email: string } } = {};

const bookingFields = ['date', 'time', 'name', 'email', 'phone', 'brok', 'note'] as const;
type Typed = { [elementId: string]: string };
/** What was typed and not sent yet; a redraw of the page puts it back. */
const unsent: { [listingId: string]: Typed } = {};
const openForms = new Set<string>();

export function _lsType(id: string, elementId: string, text: string): void {
  (unsent[id] ??= {})[elementId] = text;
}
export async function _lsForm(id: string): Promise<void> {
  if (!openForms.delete(id)) openForms.add(id);
  await on._zvCardRefresh(['listing_showings']);
  document.getElementById(`lsF_date_${id}`)?.focus();
}

const forget = (id: string, isSent: (elementId: string) => boolean): void => {
  unsent[id] = Object.fromEntries(Object.entries(unsent[id] ?? {}).filter(([elementId]) => !isSent(elementId)));
};
const isOfBooking = (elementId: string): boolean => elementId.startsWith('lsF_');

export async function _lsBookSave(listingType: string, id: string, pressed: HTMLButtonElement): Promise<void> {
  const [date = '', time = '', agentName = '', agentEmail = '', agentPhone = '', brokerage = '', notes = ''] = bookingFields.map((name) =>
    typed(`lsF_${name}_${id}`),
  );
  const tell = (words: string): void => say(`lsMsg_${id}`, words);
  if (!date) return tell('A showing needs a date.');
  if (!agentName && !agentEmail) return tell('Who booked it? A name or an email.');
  pressed.disabled = true;
  tell('Booking…');
  const booking = { listingId: id, listingType, date, time, agentName, agentEmail, agentPhone, brokerage, notes, source: 'manual' };
  const answer = await ask(bookShowing, booking);
  pressed.disabled = false;
  if (!answer.ok) return tell(answer.error || 'could not book');
  const { duplicate, mail, published, publishError } = answer;
  const first = duplicate
    ? 'That agent already has that slot.'
    : mail.ok
      ? `Her email is on its way${published ? ', with her page link' : ''}.`
      : agentEmail
        ? `Booked. The email did not go${mail.error ? `: ${mail.error}` : ''} — Send from the row.`
        : 'Booked. No email on file, so nothing was sent.';
  const second = !published && publishError ? ` Her page could not be published: ${publishError}` : '';
  showToast({ kind: 'success', title: duplicate ? 'Already booked' : 'Showing booked', msg: first + second });
  openForms.delete(id);
  forget(id, isOfBooking);
  await on._reRerenderPage();
}

const done = { resend: 'Email sent', delete: 'Showing removed' } as const;

export async function _lsAct(
  pressed: HTMLButtonElement,
  id: string,
  action: keyof typeof done,
  _listingType: string,
  _recordId: string,
): Promise<void> {
  const asks = 'Her page closes and her buyers’ links stop working.';
  if (action === 'delete' && !(await showConfirm('Remove this showing?', [asks], 'Remove'))) return;
  pressed.disabled = true;
  const answer = await ask(changeShowing, { id, action });
  pressed.disabled = false;
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Showing', msg: answer.error || 'could not update' });
  showToast({ kind: 'success', title: done[action] ?? 'Updated' });
  await on._reRerenderPage();
}

export async function _lsAccessSave(listingType: string, id: string, pressed: HTMLButtonElement): Promise<void> {
  // Only what was typed here: a colleague may have changed the other.
  const { [`lsAccess_${id}`]: how, [`lsLock_${id}`]: code } = unsent[id] ?? {};
  const access = {
    ...(how !== undefined && { showingInstructions: how.trim().slice(0, 2000) }),
    ...(code !== undefined && { lockboxCode: code.trim().slice(0, 60) }),
  };
  pressed.disabled = true;
  const answer = await ask(saveRecord, { type: tableName(listingType), record: { id, ...access }, existing: true });
  pressed.disabled = false;
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Getting in', msg: answer.error || 'could not save' });
  forget(id, (elementId) => !isOfBooking(elementId));
  const page = on._entityDetailState;
  if (page?.id === id) Object.assign(page.record, access);
  showToast({ kind: 'success', title: 'Saved', msg: 'Every booking email from now carries it.' });
}

export async function _lsManageAgent(_listingType: string, id: string, isOn: boolean, pressed: HTMLInputElement): Promise<void> {
  const { id: contactId = '', name = '', email = '' } = _lsAgentOf[id] ?? {};
  pressed.disabled = true;
  const answer = await ask(manageAgent, { contactId, name, email, on: isOn });
  pressed.disabled = false;
  if (!answer.ok) {
    pressed.checked = !isOn;
    return void showToast({ kind: 'error', title: 'Agents', msg: answer.error || 'could not save' });
  }
  const who = name || 'that agent';
  if (isOn) {
    const msg = `Every listing with ${who}’s name on it books from here, and their name goes on the email.`;
    showToast({ kind: 'success', title: 'Marked', msg });
  } else showToast({ kind: 'success', title: 'Removed', msg: `You no longer manage ${who}’s listings.` });
  await on._reRerenderPage();
}

/** On whose page the showings stand. */
type Scope = 'listing' | 'agent' | 'agency';

function showingRow(day: DayRow, scope: Scope, type: string, recordId: string): Html {
  const { id, when, hosted, listing, listingId, listingType, agentUrl = '', answers, driven, off, notice, feedback } = day;
  const who = hosted.agentName || hosted.agentEmail || 'An agent';
  const said = answers ? counted(answers, 'answer') : '';
  const about = [notice, scope === 'listing' ? hosted.brokerage : who, scope === 'listing' ? '' : hosted.brokerage, said]
    .filter(Boolean)
    .join(' · ');
  const act = (action: keyof typeof done): ReturnType<typeof call> => call('_lsAct', element, id, action, type, recordId);
  const acts =
    driven || notice
      ? ''
      : html`${agentUrl && html`<a class="btn small" href="${agentUrl}" target="_blank" rel="noopener noreferrer">Their page</a>`}
        ${hosted.agentEmail && !off && button({ label: 'Send', small: true, press: act('resend'), more: { 'aria-label': `Send ${who} the email again` } })}
        ${iconButton({ label: `Remove the showing of ${who}`, icon: 'close', small: true, press: act('delete') })}`;
  const press =
    driven || !listingId || scope === 'listing'
      ? call('_openEntityPage', notice ? 'showing' : 'showing_day', id)
      : call('_openEntityPage', listingType, listingId);
  return html`${row({ title: scope === 'listing' ? who : listing || 'A home', detail: about, figure: when, press, ...(acts && { actions: acts }) })}
    ${feedback.map(({ who: name, interest, price, note }) => {
      const words = [interest, price].filter(Boolean).join(' · ');
      return html`<p class="ls-said"><b>${name || 'A buyer'}</b> ${words}${note && html` “${note}”`}</p>`;
    })}`;
}

function accessHtml(type: string, id: string, { showingInstructions = '', lockboxCode = '' }: Listing): Html {
  const [how, code] = [`lsAccess_${id}`, `lsLock_${id}`];
  const kept = unsent[id] ?? {};
  return html`${sectionHead({ title: 'Getting in' })}<div class="form">
      ${textArea({ label: 'How to show it', over: true, value: kept[how] ?? showingInstructions, input: call('_lsType', id, how, value), more: { id: how, maxlength: 2000 } })}
      ${field({ label: 'Lockbox code', over: true, value: kept[code] ?? lockboxCode, input: call('_lsType', id, code, value), more: { id: code, maxlength: 60 } })}
    </div>
    <div class="card-foot ls-agent"><span class="muted cut">Each booking email carries it. Buyers never see it.</span><span class="grow"></span>
      ${button({ label: 'Save', kind: 'line', small: true, press: call('_lsAccessSave', type, id, element) })}</div>`;
}

const labels: { readonly [Name in (typeof bookingFields)[number]]: readonly [label: string, type: string] } = {
  date: ['Date', 'date'],
  time: ['Time', 'time'],
  name: ['Agent', 'text'],
  email: ['Email', 'email'],
  phone: ['Phone', 'tel'],
  brok: ['Brokerage', 'text'],
  note: ['Note for them', 'text'],
};

function bookingHtml(type: string, id: string): Html {
  const one = (name: (typeof bookingFields)[number]): Html => {
    const [elementId, [label, kind]] = [`lsF_${name}_${id}`, labels[name]];
    const own = { label, over: true, type: kind, full: name === 'note', value: unsent[id]?.[elementId] ?? '' };
    return field({ ...own, input: call('_lsType', id, elementId, value), more: { id: elementId } });
  };
  return html`<div class="form">${bookingFields.map(one)}</div>
    <div class="card-foot">${button({ label: 'Cancel', small: true, press: call('_lsForm', id) })}<span id="lsMsg_${id}" role="status"></span><span class="grow"></span>
      ${button({ label: 'Book the showing', kind: 'line', small: true, press: call('_lsBookSave', type, id, element) })}</div>`;
}

/** Whose listing it is, where that is another agent. */
function agentHtml(type: string, id: string, { why, agent }: OwnListing): Html {
  _lsAgentOf[id] = agent;
  if (why === 'you' || why === 'unassigned') return html``;
  const name = agent.name || 'another agent';
  const manages = {
    label: `I book ${name}’s listings too`,
    checked: why === 'managed',
    change: call('_lsManageAgent', type, id, why !== 'managed', element),
  };
  return html`<div class="card-foot ls-agent"><span class="muted cut">Listed by ${name}</span><span class="grow"></span>${checkbox(manages)}</div>`;
}

export interface Showings {
  showings: DayRow[];
  own?: OwnListing | undefined;
}
export function _lsCardHtml(type: string, id: string, record: object, scope: Scope, { showings, own }: Showings): Html {
  const now = new Date();
  const isOver = ({ date, time }: DayRow): boolean => wasShown(date, time, now);
  const standing = showings.filter(({ off }) => !off);
  const band = (label: string, rows: readonly DayRow[], note = ''): Html =>
    html`${rows.length > 0 && html`${sectionHead({ title: label, count: rows.length, actions: html`<span class="muted">${note}</span>` })}${rows.map((day) => showingRow(day, scope, type, id))}`}`;
  const buyers = showings.reduce((sum, day) => sum + day.buyers, 0);
  const isBookable = scope === 'listing' && own?.mine === true;
  const book = button({ label: 'Book a showing', icon: 'plus', small: true, press: call('_lsForm', id) });
  return html`${own && agentHtml(type, id, own)}
    ${isBookable && (openForms.has(id) ? bookingHtml(type, id) : html`<div class="card-foot">${book}</div>`)}
    ${!showings.length && empty({ text: scope === 'listing' ? 'No agent has booked a showing yet.' : 'No showing yet.' })}
    ${band('Coming up', standing.filter((day) => !isOver(day)).toReversed())}
    ${band('Shown', standing.filter(isOver), buyers ? `${counted(buyers, 'buyer answer')}` : '')}
    ${band(
      'Called off',
      showings.filter(({ off }) => off),
    )}
    ${isBookable && accessHtml(type, id, record as Listing)}`;
}
