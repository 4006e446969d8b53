/** What a buyer looks for, and the homes that fit it. */
import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { say } from '#core/page/form-lines.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, chip, empty, facts, field, iconButton, select, textArea } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { BuyerNeed } from '../../shared/home-records.ts';
import { BN_NUM } from '../../shared/criteria.ts';
import { _ifMoney } from '../../shared/home-price.ts';
import { buyerNeeds, createNeed } from '../../shared/matches-routes.ts';
import { bareNumber, type NeedField, needFields, type NeedLine, searchStatuses } from '../../shared/need-fields.ts';
import { packCards } from '../../shared/pack-cards.ts';
import { _rePackOn } from '../gates.ts';
import { _bmWho, _bnMatchesHtml, _bnRunMatches } from './homes-list.ts';

interface Needs {
  needs: BuyerNeed[];
  contactId: string;
  name: string;
}
declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read; nothing where the pack is off. */
    buyerNeeds?: Needs | null;
  }
}
const section = 'buyer_profile';

type Wishes = Partial<Record<NeedField, string>>;
/** What is typed and not saved yet, by search: it outlives each redraw. */
const drafts = new Map<string, Wishes>();
/** What each form showed of its search, before anybody typed. */
const asRead = new Map<string, Wishes>();
/** The searches whose form is open, and the one that is shown of each contact's. */
const open = new Set<string>();
const chosen = new Map<string, string>();

/** How the latest work on a search went, which a redraw of the card leaves in place. */
const outcomes = new Map<string, readonly [words: string, tone: 'muted' | 'soon' | 'ok' | 'late']>();
function tell(needId: string, words: string, tone: 'muted' | 'soon' | 'ok' | 'late' = 'muted'): void {
  outcomes.set(needId, [words, tone]);
  say(`bnMsg_${needId}`, words, tone);
}

const idOf = (key: string, needId: string): string => `bn_${key}_${needId}`;
const textOf = (given: unknown): string => (typeof given === 'string' || typeof given === 'number' ? String(given) : '');

/** What is taken over from a buyer's mail may be written small. */
const isYes = (said: string): boolean => /^(?:yes|true)$/i.test(said);

/** An amount as people write it; nothing for what is none. */
export function _bnMoney(given: unknown): string {
  const amount = readAmount(given);
  return amount === undefined ? '' : fullMoney(amount);
}

function lineHtml(need: BuyerNeed, { key, label, kind, placeholder, options = [] }: NeedLine): Html {
  const stored = textOf(need[key]);
  const read = kind === 'money' ? _bnMoney(stored) || stored : kind === 'tick' ? (isYes(stored) ? 'Yes' : '') : stored;
  asRead.set(need.id, { ...asRead.get(need.id), [key]: read });
  const shown = drafts.get(need.id)?.[key] ?? read;
  const more = { id: idOf(key, need.id), placeholder };
  const given = { label, over: true, value: shown, input: call('_bnTyped', need.id), more };
  if (kind === 'area') return textArea({ ...given, rows: 2 });
  if (kind === 'tick') return checkbox({ label, checked: isYes(shown), change: call('_bnTyped', need.id), more: { id: more.id } });
  if (kind !== 'choice') return field({ ...given, full: kind === 'line' });
  const known = options.includes(stored) ? options : [...options, stored];
  return select({ ...given, change: call('_bnTyped', need.id), choices: known.map((one) => ({ value: one, label: one || '—' })) });
}

/** What was changed in the form: the rest may be another by now, from a mail or a colleague. */
function typedIn(needId: string): Wishes {
  const all: Wishes = Object.fromEntries(
    needFields.flatMap(({ key, kind }) => {
      const control = document.getElementById(idOf(key, needId)) as HTMLInputElement | null;
      return control ? [[key, kind === 'tick' ? (control.checked ? 'Yes' : '') : control.value]] : [];
    }),
  );
  return changedSince(asRead.get(needId), all);
}

export function _bnTyped(needId: string): void {
  const typed = typedIn(needId);
  if (Object.keys(typed).length) drafts.set(needId, typed);
  else drafts.delete(needId);
}

const isEmpty = (need: BuyerNeed): boolean => needFields.every(({ key }) => !textOf(need[key]));

function wishes(need: BuyerNeed): Html {
  const said = (key: NeedField): string => textOf(need[key]);
  const [from, to] = [_bnMoney(need.priceMin), _bnMoney(need.priceMax)];
  const price = from && to ? `${from} to ${to}` : from ? `from ${from}` : to && `up to ${to}`;
  // An import may bring "3+" and "1,800".
  const least = (key: NeedField, unit: string): string => {
    const figure = BN_NUM(need[key]);
    return figure ? `${figure.toLocaleString('en-US')}+ ${unit}` : said(key);
  };
  const rooms = [least('bedsMin', 'bd'), least('bathsMin', 'ba'), least('sqftMin', 'sq ft')];
  const approved = isYes(said('preApproved'))
    ? _bnMoney(need.preApprovalAmount)
      ? `approved for ${_bnMoney(need.preApprovalAmount)}`
      : 'pre-approved'
    : said('preApproved').replace(/^no$/i, 'not pre-approved yet');
  const lines: [string, string][] = [
    ['Price', price],
    ['Rooms', rooms.filter(Boolean).join(' · ')],
    ['Home', said('propertyTypes')],
    ['Areas', said('areas')],
    ['Must have', said('mustHaves')],
    ['Deal-breakers', said('dealBreakers')],
    ['Money', [said('financingType'), approved].filter(Boolean).join(' · ')],
    ['When', said('timeline')],
    ['Why', said('motivation')],
    ['Notes', said('notes')],
  ];
  return facts(lines.filter(([, text]) => text));
}

function formHtml(need: BuyerNeed): Html {
  return html`<div class="form need-form">${needFields.map((line) => lineHtml(need, line))}</div>
    <div class="fit-actions">${button({ label: 'Save & search', kind: 'primary', small: true, press: call('_bnSave', need.id, true) })}
      ${button({ label: 'Save', small: true, press: call('_bnSave', need.id, false) })}</div>`;
}

function needHtml(need: BuyerNeed): Html {
  const status = textOf(need.searchStatus) || 'Active';
  const states = [...new Set<string>([...searchStatuses, status])];
  const isOpen = open.has(need.id) || drafts.has(need.id) || isEmpty(need);
  const [words, tone] = outcomes.get(need.id) ?? ['', 'muted'];
  return html`<div class="need-head">
      ${select({ label: 'Search', value: status, choices: states, change: call('_bnStatus', need.id, value) })}
      ${button({ label: 'Search again', icon: 'refresh', small: true, press: call('_bnAgain', need.id, element) })}
    </div>
    ${isOpen ? formHtml(need) : wishes(need)}
    <p id="bnMsg_${need.id}" class="says ${tone}" role="status">${words}</p>
    <div id="bnMatchWrap">${!isEmpty(need) && _bnMatchesHtml(need)}</div>`;
}

function shownNeed({ needs, contactId }: Needs): BuyerNeed | undefined {
  return needs.find(({ id }) => id === chosen.get(contactId)) ?? needs[0];
}

/** Shows another of a contact's searches. */
export async function _bnShow(contactId: string, needId: string): Promise<void> {
  chosen.set(contactId, needId);
  await on._zvCardRefresh([section]);
}

/** Opens the form of a search, or leaves it; what was typed stays in it. */
export async function _bnEdit(needId: string): Promise<void> {
  const isOpen = open.delete(needId);
  if (!isOpen) open.add(needId);
  else if (drafts.has(needId)) return tell(needId, 'Save what you changed first, or set it back.', 'soon');
  await on._zvCardRefresh([section]);
}

export async function _bnStart(contactId: string): Promise<void> {
  const answer = await ask(createNeed, { contactId });
  if (!answer.ok) return on._bzFail('Buyer Profile', answer.error || 'could not start the search');
  on.showToast({ kind: 'success', title: 'Buyer profile started', msg: 'Fill in what they want, then Save & search.' });
  chosen.set(contactId, answer.id);
  await on._reRerenderPage();
}

export async function _bnStatus(needId: string, given: string): Promise<void> {
  const searchStatus = given || 'Active';
  const closedAt = /closed/i.test(searchStatus) ? _zvTodayLocal() : '';
  const answer = await ask(saveRecord, { type: 'buyer_need', record: { id: needId, searchStatus, closedAt }, existing: true });
  if (answer.ok) return void on.showToast({ kind: 'success', title: `Profile ${searchStatus.toLowerCase()}` });
  on._bzFail('Buyer Profile', answer.error || 'could not save');
  await on._zvCardRefresh([section]);
}

/** The price of a home is often typed short, as `450`. */
function priceTyped(text: string): string | undefined {
  const figure = bareNumber(text);
  return figure && String(_ifMoney(figure));
}

/** The typed values as they are stored; a sentence for a figure that can't be read. */
function asStored(typed: Wishes): Wishes | string {
  const stored: Wishes = {};
  for (const { key, label, kind } of needFields) {
    const text = typed[key];
    if (text === undefined) continue;
    const figure = kind === 'money' ? priceTyped(text) : kind === 'number' ? bareNumber(text) : kind === 'choice' ? text : text.trim();
    if (figure === undefined) return `“${text.trim()}” can’t be read as one figure (${label}).`;
    stored[key] = figure;
  }
  return stored;
}

export async function _bnSave(needId: string, andSearch: boolean): Promise<void> {
  const typed = typedIn(needId);
  const record = asStored(typed);
  if (typeof record === 'string') return tell(needId, `Not saved: ${record}`, 'late');
  tell(needId, 'Saving…');
  const answer = await ask(saveRecord, { type: 'buyer_need', record: { id: needId, ...record }, existing: true });
  if (!answer.ok) return tell(needId, `Not saved: ${answer.error || 'could not save'}`, 'late');
  asRead.set(needId, { ...asRead.get(needId), ...typed });
  // What was typed on while it was being saved is not saved yet.
  _bnTyped(needId);
  tell(needId, 'Saved.', 'ok');
  if (andSearch) await search(needId);
}

async function search(needId: string): Promise<void> {
  tell(needId, 'Searching the listings…');
  const found = await _bnRunMatches(needId);
  const { high = 0, mid = 0, low = 0 } = found?.counts ?? {};
  if (found) tell(needId, `Searched — ${high} high, ${mid} mid, ${low} low.`, 'ok');
  else tell(needId, 'The search did not run.', 'late');
}

export async function _bnAgain(needId: string, pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  await search(needId);
  pressed.disabled = false;
}

packCards.add(section);
registerSection({
  type: section,
  label: 'Buyer Profile',
  desc: 'What they look for, and the homes on the market that fit',
  category: 'core',
  defaultSize: { w: 7, h: 6 },
  fits: ['contact', 'buyer_need'],
  tables: ['buyer_need'],
  async loadEntity({ type, id }) {
    if (!(await _rePackOn()).needs) return { buyerNeeds: null };
    const answer = await ask(buyerNeeds, type === 'buyer_need' ? { id } : { contactId: id });
    return answer.ok ? { buyerNeeds: answer } : {};
  },
  headerActions({ buyerNeeds: read }) {
    const need = read && shownNeed(read);
    if (!need || isEmpty(need)) return '';
    const isOpen = open.has(need.id) || drafts.has(need.id);
    return iconButton({ label: 'Edit the profile', icon: 'pencil', small: true, on: isOpen, press: call('_bnEdit', need.id) });
  },
  renderEntity({ buyerNeeds: read, id }) {
    if (read === null) return '';
    if (!read) return unread('The buyer profile', section);
    const need = shownNeed(read);
    const { needs, contactId, name } = read;
    if (!need)
      return empty({
        text: 'No buyer profile yet: what they want decides which homes fit them.',
        action: button({ label: 'Start one', small: true, press: call('_bnStart', id) }),
      });
    _bmWho[need.id] = { contactId, name };
    const others =
      needs.length > 1 &&
      html`<p class="fit-actions">${needs.map((one) => chip({ label: textOf(one.name) || 'A search', on: one === need, press: call('_bnShow', contactId, one.id) }))}</p>`;
    return html`${others}${needHtml(need)}`;
  },
  afterRender: () => on._reCoversKick(),
});
