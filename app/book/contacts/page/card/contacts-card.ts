import { ask } from '#core/page/ask.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { linksChanged } from '#core/shared/records.ts';
import { companyRelationship, type PersonStanding } from '#outreach/engagement/shared/relationship-routes.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { type Sequence, sequenceList } from '#outreach/sequences/shared/sequence.ts';
import { inTouch } from '../../shared/outreach.ts';
import { type Account, companyContacts, type Member } from '../../shared/people-routes.ts';
import { fillDirectory, keepSequences } from './directory.ts';
import { isNarrowed, narrowBar, narrowed, readBar } from './narrow.ts';
import { personRow } from './person-row.ts';
import { idOf, type Person, samePeople } from './same-people.ts';
import { _entityContactsOnCheck, _zvCselLabel, isTicked } from './ticks.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read. */
    contacts?: readonly Member[];
    sequences?: readonly Sequence[];
    /** How the user stands with each of them, by their id. */
    relByContact?: { readonly [contactId: string]: PersonStanding };
  }
}

/** Asked in the same words by all cards of a page, it is answered once for all. */
export function peopleOfAccount({ id, record }: CardContext): ReturnType<typeof ask<Account, { ok: true; links: Member[] }>> {
  const account = {
    companyId: firstText(record, 'companyId', 'id') || id,
    name: firstText(record, 'companyName', 'name'),
    url: firstText(record, 'companyUrl', 'url'),
  };
  return ask(companyContacts, account);
}

/** An account knows its people by itself; other records are linked to theirs, and a deal names one of them. */
async function readPeople(context: CardContext): Promise<readonly Member[] | undefined> {
  const { type, id, record } = context;
  if (type === 'company') {
    const answer = await peopleOfAccount(context);
    return answer.ok ? answer.links : undefined;
  }
  const named = firstText(record, 'contactId');
  const [answer, contact] = await Promise.all([
    ask(recordLinks, { id }),
    named ? ask(oneRecord, { type: 'contact', id: named }) : undefined,
  ]);
  if (!answer.ok) return undefined;
  const linked = answer.links.filter(({ entityType }) => entityType === 'contact') as Member[];
  if (!contact?.ok || linked.some(({ entityId }) => entityId === named)) return linked;
  const name = firstText(contact.record, 'name', 'email');
  return [{ id: named, entityId: named, entityType: 'contact', entityLabel: 'Contact', name, record: contact.record }, ...linked];
}

export async function readStanding({ type, id, record }: CardContext): Promise<{ [contactId: string]: PersonStanding }> {
  const companyId = firstText(record, 'companyId') || (isAccount(type) ? id : '');
  const answer = companyId
    ? await ask(companyRelationship, { companyId, name: firstText(record, 'companyName', 'company', 'name') })
    : undefined;
  return answer?.ok ? Object.fromEntries(answer.perContact.map((person) => [person.id, person])) : {};
}

/** Takes the place of the card's head while somebody is ticked. */
function selectionBar(type: string): Html {
  const all = {
    type: 'checkbox',
    class: 'chk part',
    id: 'entityContactsAll',
    'aria-label': 'Select all',
    onchange: call('_entityContactsTickAll', checked),
  };
  const engage = [
    button({ label: 'Email', icon: 'mail', small: true, press: call('_entityEngageCard', 'email') }),
    button({ label: 'Enroll', icon: 'steps', small: true, press: call('_entityEngageCard', 'enroll') }),
  ];
  const unenroll = button({ label: 'Unenroll', small: true, press: call('bulkUnenrollSelected') });
  const remove =
    type === 'company' &&
    iconButton({ label: 'Delete', icon: 'trash', small: true, kind: 'danger', press: call('_entityContactsDeleteSelected') });
  return html`<div class="picked-bar"><input${attributes(all)} /><span id="entityContactsSelCount">${_zvCselLabel()}</span><span class="grow"></span>${engage}${unenroll}${remove}</div>`;
}

const add = ({ type, id }: CardContext): ReturnType<typeof call> => call('_entityAddContact', type, id);

function headButtons(context: CardContext): Html {
  const { type, id, contacts = [] } = context;
  const narrow =
    contacts.length > 1 &&
    iconButton({ label: 'Search and sort', icon: 'filter', small: true, on: isNarrowed(id), press: call('_contactsNarrowToggle', id) });
  const find =
    type === 'company' &&
    html`<span id="_zvFindContactsWrap">${iconButton({ label: 'Find new contacts', icon: 'search', small: true, press: call('_zvFindContacts', id), more: { title: 'Look for people at this account with Apollo, the AI or Claude' } })}</span>`;
  return html`${narrow}${find}${iconButton({ label: 'Add a contact', icon: 'plus', small: true, press: add(context) })}`;
}

/** Draws the rows of the card that was drawn last. */
let drawRows = (): Html => html``;

/** Leaves the bar as it is, so that typing goes on. */
export function filterContactList(): void {
  readBar();
  const place = document.getElementById('contactList');
  if (place) place.innerHTML = drawRows().text;
  _entityContactsOnCheck();
}

/** Shows the card large over the page, or puts it back. */
export function toggleCompanyContactsExpand(): void {
  const card = document.querySelector<HTMLElement>('.card[data-edkey=contacts]');
  if (card) on._cardDrawerOpen(card);
}

registerSection({
  type: 'contacts',
  label: 'Contacts',
  desc: 'The people of the record, their roles, and when you were last in touch',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 4 },
  tables: ['contact', linksChanged],
  async loadEntity(context) {
    const [contacts, sequences, relByContact] = await Promise.all([readPeople(context), ask(sequenceList, {}), readStanding(context)]);
    if (sequences.ok) keepSequences(sequences.sequences);
    fillDirectory(context, contacts ?? []);
    return { ...(contacts && { contacts }), sequences: sequences.ok ? sequences.sequences : [], relByContact };
  },
  count: ({ contacts }) => (contacts?.length ? samePeople(contacts).length : undefined),
  headerActions: (context) => (context.mode === 'room' || on._isMirror(context) ? '' : headButtons(context)),
  renderEntity(context) {
    const { contacts, relByContact = {}, mode, type } = context;
    if (!contacts) return unread('Contacts', 'contacts');
    const isReadOnly = mode === 'room' || on._isMirror(context);
    if (!contacts.length)
      return empty({
        text: 'Nobody here yet.',
        ...(!isReadOnly && { action: button({ label: 'Add a contact', small: true, press: add(context) }) }),
      });
    const people = samePeople(contacts);
    drawRows = () => {
      const recordOf = ({ member }: Person): Member => ({
        ...member,
        record: inTouch(member.record, relByContact[idOf(member)]?.lastAt),
      });
      const left = narrowed(context.id, people, recordOf, isTicked).map((person) => ({
        person,
        standing: relByContact[idOf(person.member)],
        isPrimary: idOf(person.member) === firstText(context.record, 'primaryContactId'),
      }));
      return left.length
        ? html`${lateRows(left, ({ person, standing }) => personRow(person, standing, isReadOnly))}`
        : empty({ text: 'No contacts match.' });
    };
    return html`${!isReadOnly && selectionBar(type)}${narrowBar(context.id)}<div id="contactList">${drawRows()}</div>`;
  },
});
