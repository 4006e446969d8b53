// The settings of a shared view: what goes without a question, which fields and contacts it holds, and who sees it.
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { hasValue } from '../../shared/payload.ts';
import { rootNodeOf } from '../../shared/room-rules.ts';
import { changeCollaborator, ownedRecord, pushRoomItem, readRoom, saveShareSettings, type SharedRoom } from '../../shared/share-routes.ts';
import { closeDialog, contactIdOf, contactName, say, showDialog, tellUndelivered, ticksIn } from '../pieces.ts';
import { contactsOfAccount, peopleRows, searchInto } from '../send/account-window.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _roomAddContactsCache: Record<string, Contact>;
  }
}
Object.assign(on, { _roomAddContactsCache: {} });

const cardKinds = ['notes', 'contacts', 'documents', 'activities', 'opportunities', 'email_history'];
/** Ids and stamps say nothing to the other side, and the name always goes. */
const neverPicked = /^(?:id|name|companyName|_.*|.*Ids?|.*At|.*By)$/;
const ticks = (boxes: Html[], none = ''): Html =>
  html`<div class="share-ticks">${boxes.length ? boxes : html`<p class="muted">${none}</p>`}</div>`;

/** The room with its items; a failure is told. */
async function roomToChange(roomId: string): Promise<SharedRoom | undefined> {
  const answer = await ask(readRoom, { roomId });
  if (answer.ok) return { ...answer.room, nodes: answer.nodes };
  return void say('error', 'Could not read the shared account', answer.error);
}

export async function _roomShareSettings(roomId: string): Promise<void> {
  const room = await roomToChange(roomId);
  if (!room) return;
  const { accountWide = false, cards = {} } = room.shareSettings ?? {};
  const body = html`<p class="muted">What is ticked goes to everybody on ${room.title} as you save it. For the rest you are asked.</p>
    ${ticks([
      checkbox({ label: 'Everything on this account', checked: accountWide, more: { id: 'rssAll' } }),
      ...cardKinds.map((kind) => checkbox({ label: on._shareKindLabel(kind), value: kind, name: 'card', checked: cards[kind] === true })),
    ])}`;
  showDialog(
    { id: 'roomShareSettingsModal', title: 'Share without asking', width: 440, body },
    { label: 'Save', press: call('_roomShareSettingsSave', roomId) },
  );
}

export async function _roomShareSettingsSave(roomId: string): Promise<void> {
  const cards = Object.fromEntries(ticksIn('roomShareSettingsModal', '[name=card]').map(({ value, checked }) => [value, checked]));
  const accountWide = ticksIn('roomShareSettingsModal', '#rssAll:checked').length > 0;
  const answer = await ask(saveShareSettings, { roomId, shareSettings: { accountWide, cards } });
  if (!answer.ok) return say('error', 'Save failed', answer.error);
  say('success', 'Sharing preferences saved');
  closeDialog('roomShareSettingsModal');
}

export async function _roomEditFields(roomId: string): Promise<void> {
  const room = await roomToChange(roomId);
  if (!room) return;
  const shared = rootNodeOf(room)?.payload ?? {};
  const all = { ...(await on._fetchEntityRecord(room.rootType || 'company', room.rootOriginId ?? '')), ...shared };
  const boxes = Object.entries(all)
    .filter(([key, value]) => !neverPicked.test(key) && hasValue(value) && (typeof value !== 'object' || key in shared))
    .map(([key, value]) => checkbox({ label: `${labelOf(key)}: ${String(value).slice(0, 48)}`, value: key, checked: key in shared }));
  const body = ticks(boxes, 'The account has nothing but its name yet.');
  showDialog(
    { id: 'roomEditFieldsModal', title: 'Shared fields', width: 480, body },
    { label: 'Save', press: call('_roomEditFieldsSave', roomId) },
  );
}

export async function _roomEditFieldsSave(roomId: string): Promise<void> {
  const answer = await ask(saveShareSettings, { roomId, sharedFields: ticksIn('roomEditFieldsModal').map(({ value }) => value) });
  if (!answer.ok) return say('error', 'Save failed', answer.error);
  say('success', 'Shared fields updated');
  closeDialog('roomEditFieldsModal');
  await on.loadSharedRoom(roomId);
}

export async function _roomAddContacts(roomId: string): Promise<void> {
  const [room, own] = await Promise.all([roomToChange(roomId), ask(ownedRecord, { roomId })]);
  if (!room) return;
  const known = new Set(room.nodes?.flatMap(({ originRef, payload }) => [originRef?.id, payload?.['email']]).filter(Boolean));
  const people = own.ok && own.owned ? await contactsOfAccount(own.owned.id, own.owned.name) : [];
  const offered = people.filter(({ id, email }) => !known.has(id) && !known.has(email));
  on._roomAddContactsCache = Object.fromEntries(offered.map((contact) => [contactIdOf(contact), contact]));
  const boxes = offered.map((contact) =>
    checkbox({ label: contactName(contact) + phrase(' · ', contact.email), value: contactIdOf(contact) }),
  );
  const body = ticks(boxes, 'You have no further contacts at this account.');
  showDialog(
    { id: 'roomAddContactsModal', title: 'Add contacts', width: 480, body },
    { label: 'Add', press: call('_roomAddContactsSave', roomId) },
  );
}

export async function _roomAddContactsSave(roomId: string): Promise<void> {
  const picked = ticksIn('roomAddContactsModal').flatMap(({ value }) => on._roomAddContactsCache[value] ?? []);
  closeDialog('roomAddContactsModal');
  const failures: string[] = [];
  for (const contact of picked) {
    const record = { ...contact, label: contactName(contact) };
    const answer = await ask(pushRoomItem, { roomId, entityType: 'contact', kind: 'contacts', share: 'shared', record });
    if (!answer.ok) failures.push(answer.error);
  }
  if (picked.length > failures.length) say('success', `Added ${counted(picked.length - failures.length, 'contact')}`);
  if (failures.length) say('error', `Could not add ${counted(failures.length, 'contact')}`, failures[0]);
  await on.loadSharedRoom(roomId);
}

export function _roomRecipSearch(roomId: string): Promise<void> {
  return searchInto('roomRecipSearch', 'roomRecipResults', (q) =>
    peopleRows(q, (contact) => call('_roomRecipAdd', roomId, contactIdOf(contact))),
  );
}

export async function _roomRecipAdd(roomId: string, contactId: string): Promise<void> {
  const answer = await ask(changeCollaborator, { roomId, action: 'add', contactId });
  if (answer.ok) tellUndelivered(answer);
  else say('error', 'Could not add the recipient', answer.error);
  await on.loadSharedRoom(roomId);
}

export async function _roomRecipRemove(roomId: string, contactId: string, email: string): Promise<void> {
  const effect = 'The shared view goes from their zovira. What they copied into their own records stays theirs.';
  if (!(await showConfirm(`Stop sharing this account with ${email || 'them'}?`, [effect], 'Remove'))) return;
  const answer = await ask(changeCollaborator, { roomId, action: 'remove', contactId, email });
  if (!answer.ok) say('error', 'Could not remove the recipient', answer.error);
  await on.loadSharedRoom(roomId);
}
