/** What each step of the walk asks, and what it says at its end. */
import { call, checked, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, pill, radio, row, sectionHead, textArea } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { Notify } from '#zones/hub/shared/work-zone.ts';
import { partsOfPage, type MadePage, type PagePart, type PartnerPerson, type PartnerStatus } from '../shared/partner-zone.ts';

type Person = PartnerPerson & { ofPartner?: boolean };
export interface Walk {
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
export const titles: readonly string[] = ['Who gets a page?', 'Which accounts are on it?', 'What else may they see?', 'A word with it'];
const notifyWords: Record<Notify, string> = {
  updates: 'An email when something changes',
  daily: 'One email a day',
  off: 'No emails',
};
export const byId = <Found extends HTMLElement>(id: string): Found | null => document.getElementById(id) as Found | null;
// The walk

export const peopleOf = ({ st, extra }: Walk): Person[] => [...(st?.people ?? []), ...extra];

function peopleStep(state: Walk): Html {
  const { on: ticked, add } = state;
  const one = ({ email, name, title, ofPartner }: Person): Html =>
    html`<div class="pz-line">${checkbox({ label: name || email, checked: ticked[email], disabled: !email, change: call('_zvPzTick', 'on', email, checked) })}
      <span class="grow muted cut">${[title, email || 'no email address on file'].filter(Boolean).join(' · ')}</span>${ofPartner && pill('HAS THE PAGE', 'green')}</div>`;
  const typed = (key: keyof Walk['add'], label: string, type = 'text'): Html =>
    field({ label, type, value: add[key], input: call('_zvPzType', key, value) });
  const people = peopleOf(state);
  const keep =
    people.some(({ ofPartner }) => ofPartner) &&
    html`<p class="hint">Whoever has the page keeps it, ticked or not. To take it away, open their page and press Unpublish.</p>`;
  return html`${keep}<div class="pz-list">${people.length ? people.map(one) : empty({ text: 'Nobody of theirs is on file yet. Type somebody in below.' })}</div>
    ${sectionHead({ title: 'Somebody else' })}
    <div data-enter>${typed('name', 'Name')}${typed('email', 'Work email', 'email')}${typed('title', 'Job title')}
    <div class="pz-foot"><span class="grow"></span>${button({ label: 'Add them', kind: 'line', small: true, press: call('_zvPzAdd') })}</div></div>`;
}

export function hitsHtml({ addQ, addHits }: Walk): Html {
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
export function chosen({ st, off, added }: Walk): { cid: string; name: string }[] {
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
  return html`<p class="hint">They never see amounts of money, nor a word of your mail. They do read your notes and calls on these accounts, except what is marked “Among ourselves” or names another partner of the account.</p>${page}
    ${sectionHead({ title: 'From the customers’ own zones' })}${zones.length ? html`<div class="pz-list">${zones}</div>` : empty({ text: 'None of these accounts has a zone with parts to share.' })}`;
}

function lastStep({ tell, notify }: Walk): Html {
  return html`${textArea({ label: 'What you would tell them about each account', over: true, rows: 3, value: tell, more: { id: 'zvPzTell', maxlength: 600, oninput: call('_zvPzSet', 'tell', value) } })}
    ${sectionHead({ title: 'How they hear of changes' })}${Object.entries(notifyWords).map(([key, label]) => html`<div>${radio({ name: 'zvPzNotify', value: key, label, checked: key === notify, change: call('_zvPzSet', 'notify', key) })}</div>`)}`;
}

export function doneScreen({ pages, accounts }: NonNullable<Walk['done']>): Html {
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

export const steps: readonly ((state: Walk) => Html)[] = [peopleStep, accountsStep, partsStep, lastStep];
