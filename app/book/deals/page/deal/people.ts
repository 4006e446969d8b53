import { ask, noServer } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, field, iconButton, pill, row } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { takeOff } from '#core/page/take-off.ts';
import { showToast } from '#core/page/toast.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { unread } from '#core/page/unread-card.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { type DealPeople, dealPeople, type DealPerson, findDealPeople, saveDealPeople } from '../../shared/deal-routes.ts';
import { openDeal } from './open-deal.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    dealPeople?: DealPeople;
  }
}

const section = 'deal_people';
/** The card belongs to one deal at a time. */
let card: { id: string; data?: DealPeople; isAdding: boolean } = { id: '', isAdding: false };

type Change = (people: DealPerson[]) => Pick<DealPerson, 'contactId' | 'main'>[];
let lastSave = Promise.resolve(true);

/** One after the other: each sends the whole list. Gives whether it was saved. */
function save(change: Change): Promise<boolean> {
  const { id } = card;
  const work = (): Promise<boolean> => saveTo(id, change);
  return (lastSave = lastSave.then(work, work));
}

async function saveTo(id: string, change: Change): Promise<boolean> {
  // Somebody else may have added a person since the card was drawn, which waits while the user types in it.
  const now = await ask(dealPeople, { id });
  const answer = now.ok ? await ask(saveDealPeople, { id, people: change(now.people) }) : now;
  if (!answer.ok) {
    const msg = answer.error === noServer ? 'The app did not answer. Nothing was changed.' : answer.error;
    showToast({ kind: 'error', title: 'Not saved', msg: msg || 'The people on this deal could not be saved.' });
    return false;
  }
  if (card.id !== id) return true;
  card = { id, data: answer, isAdding: false };
  const deal = openDeal();
  if (deal?.id !== id) return true;
  Object.assign(deal, answer.deal);
  await on._entityDetailRefresh();
  return true;
}

export const _zvDealPeopleAdd = (contactId: string): Promise<unknown> => save((people) => [...people, { contactId }]);

/** Whoever is taken off by mistake comes back to the same place. */
export const _zvDealPeopleRemove = (contactId: string): Promise<void> =>
  takeOff(contactId, async () => {
    const { id, data } = card;
    const at = data?.people.findIndex((one) => one.contactId === contactId) ?? -1;
    const person = data?.people[at];
    const isOff = await save((people) => people.filter((one) => one.contactId !== contactId));
    if (person && isOff)
      offerUndo({ kind: 'info', title: `${person.name} was taken off` }, () => saveTo(id, (people) => people.toSpliced(at, 0, person)));
  });

export const _zvDealPeopleMain = (contactId: string): Promise<unknown> =>
  save((people) => people.map((one) => ({ ...one, main: one.contactId === contactId })));

export async function _zvDealPeopleForm(isAdding: boolean): Promise<void> {
  card.isAdding = isAdding;
  await on._zvCardRefresh([section]);
  document.getElementById('dealPeopleFind')?.focus();
}

function hit({ contactId, name, title, company, email }: DealPerson): Html {
  return row({
    title: `+ ${name}`,
    detail: [title, company, email].filter(Boolean).join(' · '),
    press: call('_zvDealPeopleAdd', contactId),
  });
}

const finder = typedSearch(
  220,
  (q) => ask(findDealPeople, { id: card.id, q }),
  (answer) => {
    const place = document.getElementById('dealPeopleFound');
    if (!answer.ok || !place) return;
    place.innerHTML =
      html`${answer.found.length ? answer.found.map(hit) : empty({ text: 'No one on file matches. Add them as a contact first.' })}`.text;
  },
);

export function _zvDealPeopleFind(text: string): void {
  if (text.trim().length > 1) return finder.search(text.trim());
  finder.cancel();
  document.getElementById('dealPeopleFound')?.replaceChildren();
}

function personRow({ contactId, name, title, email, photo, main }: DealPerson, isReadOnly: boolean): Html {
  const tools = html`<span class="tools">${!main && iconButton({ label: `Make ${name} the main person`, icon: 'star', small: true, press: call('_zvDealPeopleMain', contactId) })}
    ${iconButton({ label: `Take ${name} off this deal`, icon: 'close', small: true, press: call('_zvDealPeopleRemove', contactId) })}</span>`;
  return row({
    mark: avatar({ name, picture: on._zvContactPicture(contactId) || photo, contact: contactId }),
    title: html`<span class="cut">${name}</span>${main && pill('Main', 'muted')}`,
    detail: title || email,
    press: call('_entityOpenContact', contactId),
    ...(!isReadOnly && { actions: tools }),
  });
}

function addForm(): Html {
  if (!card.isAdding)
    return html`<div class="card-foot">${button({ label: '+ Add a person', small: true, press: call('_zvDealPeopleForm', true) })}</div>`;
  const find = field({
    label: 'Find a contact',
    bare: true,
    input: call('_zvDealPeopleFind', value),
    more: { id: 'dealPeopleFind', placeholder: 'Name or email' },
  });
  return html`<div class="log-line">${find}${button({ label: 'Cancel', small: true, press: call('_zvDealPeopleForm', false) })}</div><div id="dealPeopleFound"></div>`;
}

registerSection({
  type: section,
  label: 'People on this deal',
  desc: 'Who takes part, and the main person, who gets the quote',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 4 },
  fits: ['opportunity'],
  async loadEntity({ id }) {
    const answer = await ask(dealPeople, { id });
    return answer.ok ? { dealPeople: answer } : {};
  },
  count: (context) => context.dealPeople?.people.length,
  renderEntity(context) {
    const { id, dealPeople: data } = context;
    if (!data) return unread('The people on this deal', section);
    card = { id, data, isAdding: card.id === id && card.isAdding };
    const isReadOnly = on._isMirror(context);
    const note = data.set
      ? 'The engagement score for this deal counts these people.'
      : 'With one person or none set here, the engagement score counts everyone on the account.';
    return html`${data.people.length ? data.people.map((person) => personRow(person, isReadOnly)) : empty({ text: 'No one is on this deal yet.' })}
      ${!isReadOnly && addForm()}<p class="hint card-note">${note}</p>`;
  },
});
