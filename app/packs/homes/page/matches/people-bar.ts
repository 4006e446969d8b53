/** What can be done with the buyers that are ticked on a card, the same on each card that lists buyers. */
import { ask } from '#core/page/ask.ts';
import { call, checked, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, type IconKey } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { boxesIn, countTicks, showTicked, suffixOf } from './ticks.ts';

const usual = '#lbWrap';

export interface PickedBuyer {
  id: string;
  email: string;
  name: string;
}
export type BuyerAction = 'email' | 'enroll' | 'list' | 'day' | 'event' | 'report';

/** The home that a showing day, an invitation and the report are about. */
interface Context {
  _lbCtx: { type: string; id: string } | null;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Context {}
}
const page = window as unknown as Context;
page._lbCtx = null;

const homes = new Map<string, Context['_lbCtx']>();
/** Names the home whose buyers a card shows. Another card may show another's while this one stands. */
export function _lbHome(type: string, id: string, scope: string = usual): void {
  page._lbCtx = { type, id };
  homes.set(scope, page._lbCtx);
}

const selected = (count: number): string => (count ? `${count} selected` : 'All');

export const _lbSfx: typeof suffixOf = suffixOf;
export const _lbChks = (scope: string = usual): HTMLInputElement[] => boxesIn(scope, 'lb-chk');

export function _lbSelectAll(ticked: boolean, scope: string = usual): void {
  for (const box of _lbChks(scope)) box.checked = ticked;
  _lbOnCheck(scope);
}

export function _lbOnCheck(scope: string = usual): void {
  const suffix = _lbSfx(scope);
  showTicked(scope, _lbChks(scope), `lbAll${suffix}`, `lbSelCount${suffix}`, selected);
}

/** The buyers that are ticked; with `allIfNone` everybody where nobody is. Who has two searches on the card stands there twice, and is one. */
export function _lbPicked(allIfNone = false, scope: string = usual): PickedBuyer[] {
  const boxes = _lbChks(scope);
  const ticked = boxes.filter((box) => box.checked);
  const shown = ticked.length || !allIfNone ? ticked : boxes;
  const people = shown.map(({ dataset }) => ({ id: dataset['cid'] ?? '', email: dataset['email'] ?? '', name: dataset['name'] ?? '' }));
  return people.filter(({ id }, at) => !id || people.findIndex((one) => one.id === id) === at);
}

const actions: readonly [kind: BuyerAction, icon: IconKey, label: string, title: string][] = [
  ['email', 'mail', 'Email', 'Email the ticked buyers — or everyone on this card when none are ticked'],
  ['enroll', 'steps', 'Enroll', 'Put the ticked buyers in a sequence — or everyone on this card when none are ticked'],
  ['list', 'addlist', 'Add to list', 'Link the ticked buyers to a list or any record'],
  ['day', 'route', 'Showing Day', 'Put this home on a showing day and the ticked buyers on it as the people coming'],
  ['event', 'ticket', 'Invite to event', 'Invite the ticked buyers to an upcoming event or open house'],
  ['report', 'text', 'Listing report', 'Build this home’s listing report (PDF) and open an email to each ticked buyer with it attached'],
];

export function _lbBarHtml(scope: string = usual): Html {
  const suffix = _lbSfx(scope);
  const all = {
    type: 'checkbox',
    class: 'chk',
    id: `lbAll${suffix}`,
    'aria-label': 'Select all buyers',
    onchange: call('_lbSelectAll', checked, scope),
  };
  const one = ([kind, icon, label, title]: (typeof actions)[number]): Html =>
    button({ label, icon, small: true, press: call('_lbAct', kind, scope, element), more: { title } });
  return html`<div class="fit-actions"><label class="tick"><input${attributes(all)} /><span id="lbSelCount${suffix}">${selected(countTicks(scope))}</span></label>${actions.map(one)}</div>`;
}

/** Puts the home on a day, invites to it or sends its report. */
async function aboutHome(kind: 'day' | 'report', people: readonly PickedBuyer[], pressed?: HTMLButtonElement): Promise<void> {
  const { _lbCtx: home } = page;
  if (!home) return void on.showToast({ kind: 'warning', title: 'Open a home first' });
  if (kind === 'day')
    return on._sdAddPlacesToDay(
      home.type,
      [home.id],
      people.flatMap(({ id }) => id || []),
    );
  const written: string[] = [];
  for (const buyer of people.filter(({ email }) => email)) {
    if (!(await on._lrBuild(home.type, home.id, 'email', pressed, buyer))) break;
    written.push(buyer.name || buyer.email);
  }
  tellOfDrafts(written.slice(0, -1));
}

/** Each buyer gets a mail of their own, and only the last one's stays open. */
function tellOfDrafts(names: readonly string[]): void {
  if (!names.length) return;
  const msg = `Under Drafts in the Inbox, ready to send: ${new Intl.ListFormat('en-GB').format(names)}.`;
  on.showToast({ kind: 'info', title: `${counted(names.length + 1, 'email')} written, none sent yet`, msg, duration: 15_000 });
}

interface LinkTarget {
  type: string;
  id: string;
  label: string;
  group: string;
}
const lists: LinkTarget = { type: '', id: '', label: 'A list…', group: '' };

/** Links people to a list, or to any record that is searched for. */
function linkTo(ids: readonly string[]): void {
  const find = async (q: string): Promise<LinkTarget[]> => {
    const answer = q ? await ask(recordSearch, { q, mode: on._zvUiMode() }) : undefined;
    const found = answer?.ok ? answer.results.filter(({ id }) => !ids.includes(id)) : [];
    return [lists, ...found.map(({ entityType, id, name, entityLabel }) => ({ type: entityType, id, label: name, group: entityLabel }))];
  };
  on._etShowPickerModal(`Link ${counted(ids.length, 'buyer')} to…`, 'Pick a list, or type the name of any record.', find, (target) =>
    target.id ? on._etDoAddToList('contact', ids, target) : on._zvAddToList('contact', ids),
  );
}

export async function _lbAct(kind: BuyerAction, scope: string = usual, pressed?: HTMLButtonElement): Promise<void> {
  const people = _lbPicked(kind === 'email' || kind === 'enroll', scope);
  if (!people.length) return void on.showToast({ kind: 'warning', title: 'Tick the buyers first' });
  const ids = people.flatMap(({ id }) => id || []);
  const emails = people.flatMap(({ email }) => email || []);
  page._lbCtx = homes.get(scope) ?? page._lbCtx;
  try {
    if (kind === 'list') linkTo(ids);
    else if (kind === 'event') await on._zvInviteToEvent(ids);
    else if (kind === 'day') await aboutHome(kind, people);
    else if (!emails.length) on.showToast({ kind: 'warning', title: 'None of them has an email address on file' });
    else if (kind === 'report') await aboutHome(kind, people, pressed);
    else on._openEntityEngageModal(kind, emails);
  } catch (error) {
    on._bzFail('That did not work', error);
  }
}
