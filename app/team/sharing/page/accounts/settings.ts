// The settings of a shared view: what goes without a question, which fields and contacts it holds, and who sees it.
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, openDialog, row } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isIdOrMoment, labelOf } from '#book/records/shared/columns.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { rootNodeOf } from '../../shared/room-rules.ts';
import { removeRoomItem } from '../../shared/room-view.ts';
import {
  changeCollaborator,
  lastSeen,
  ownedRecord,
  pushRoomItem,
  readRoom,
  saveShareSettings,
  type SharedRoom,
} from '../../shared/share-routes.ts';
import { plainAddress } from '../../shared/transport.ts';
import { accountName, box, closeDialog, contactIdOf, contactName, say, showDialog, tellUndelivered, ticksIn } from '../pieces.ts';
import { contactsOf, peopleRows, searchInto } from '../send/account-window.ts';
import { _ensureMyIdentity } from '../view/identity.ts';
import { addsUnasked, keepAddsUnasked } from '../view/push.ts';
import { isOwn } from '../view/section-body.ts';
import { _nodeName } from './frame.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _roomAddContactsCache: Record<string, Contact>;
  }
}
Object.assign(on, { _roomAddContactsCache: {} });

const cardKinds = ['notes', 'contacts', 'documents', 'activities', 'opportunities', 'email_history'];
/** The name always goes. */
const neverPicked = /^(?:name|companyName|.*Ids|.*By)$/;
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
      checkbox({ label: 'What I add in the shared view', checked: addsUnasked(roomId), more: { id: 'rssView' } }),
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
  keepAddsUnasked(roomId, ticksIn('roomShareSettingsModal', '#rssView:checked').length > 0);
  say('success', 'Sharing preferences saved');
  closeDialog('roomShareSettingsModal');
}

export async function _roomEditFields(roomId: string): Promise<void> {
  const room = await roomToChange(roomId);
  if (!room) return;
  const shared = rootNodeOf(room)?.payload ?? {};
  const type = room.rootType || 'company';
  const all = { ...(await on._fetchEntityRecord(type, room.rootOriginId ?? '')), ...shared };
  const boxes = Object.entries(all)
    // The other side would not see what the app keeps for itself.
    .filter(([key]) => !neverPicked.test(key) && !isIdOrMoment(key) && !isOwn(type, all, key))
    .filter(([key, value]) => String(value ?? '') && (typeof value !== 'object' || key in shared))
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
  const people = own.ok && own.owned ? await contactsOf(own.owned.type, own.owned.id, own.owned.name) : [];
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

/** Draws a dialog of the room anew while it is open. */
async function redrawn(dialogId: string, draw: () => Promise<void>): Promise<void> {
  if (document.querySelector(`dialog#${dialogId}[open]`)) await draw();
}

/** Who has access; the owner lets people in here, and takes them out. */
export async function _roomPeople(roomId: string): Promise<void> {
  const own = box('roomRecipSearch');
  // The share may have a card for this, if its layout was changed.
  if (own?.checkVisibility() && !own.closest('dialog')) return own.focus();
  const room = await roomToChange(roomId);
  if (!room) return;
  const body = SECTION_REGISTRY['shared_with']?.renderRoom?.({ room } as unknown as CardContext) ?? '';
  closeDialog('roomPeopleModal');
  openDialog({ id: 'roomPeopleModal', title: `Who sees ${accountName(room)}`, width: 480, body: html`${body}` });
  if (room.mine !== false && !room.draft) await tellLastSeen(roomId);
}

/** Somebody who has not opened zovira since is another matter than somebody whom the share does not reach. */
async function tellLastSeen(roomId: string): Promise<void> {
  const shown = box('roomPeopleModal');
  const answer = await ask(lastSeen, { roomId });
  if (!answer.ok) return;
  for (const { email, ago } of answer.seen) {
    const place = shown?.querySelector(`[data-seen="${CSS.escape(email)}"]`);
    if (place) place.textContent = ` · last in zovira ${ago}`;
  }
}

/** What the user may take out: what they shared, and on their own account everything but the account itself. */
export async function _roomItems(roomId: string): Promise<void> {
  const [room, me] = await Promise.all([roomToChange(roomId), _ensureMyIdentity()]);
  if (!room) return;
  const [root, own] = [rootNodeOf(room), plainAddress(me.userEmail)];
  const items = (room.nodes ?? []).filter(
    (node) => node !== root && node.share === 'shared' && (room.mine !== false || node.sharedBy === own),
  );
  const rows = items.map((node) => {
    const [name, kind] = [_nodeName(node), singularLabel(node.entityType ?? '', on._edtDef(node.entityType ?? ''))];
    return row({
      title: name,
      detail: [kind, node.sharedBy !== own && node.sharedBy].filter(Boolean).join(' · '),
      actions: button({ label: 'Take out', small: true, press: call('_roomItemRemove', roomId, node.id ?? '', name) }),
    });
  });
  closeDialog('roomItemsModal');
  const body = rows.length ? html`${rows}` : empty({ text: 'You have shared nothing into it yet but the account.' });
  openDialog({ id: 'roomItemsModal', title: `What is in ${accountName(room)}`, width: 520, body });
}

export async function _roomItemRemove(roomId: string, nodeId: string, name: string): Promise<void> {
  const effect = 'It goes for everybody on the shared account. Where it was taken from a record, that record stays.';
  if (!(await showConfirm(`Take out “${name}”?`, [effect], 'Take out'))) return;
  const answer = await ask(removeRoomItem, { roomId, nodeId });
  if (!answer.ok) say('error', 'Remove failed', answer.error);
  await Promise.all([redrawn('roomItemsModal', () => _roomItems(roomId)), on.loadSharedRoom(roomId)]);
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
  await Promise.all([redrawn('roomPeopleModal', () => _roomPeople(roomId)), on.loadSharedRoom(roomId)]);
}

export async function _roomRecipRemove(roomId: string, contactId: string, email: string): Promise<void> {
  const effect = 'The shared view goes from their zovira. What they copied into their own records stays theirs.';
  if (!(await showConfirm(`Stop sharing this account with ${email || 'them'}?`, [effect], 'Remove'))) return;
  const answer = await ask(changeCollaborator, { roomId, action: 'remove', contactId, email });
  if (!answer.ok) say('error', 'Could not remove the recipient', answer.error);
  await Promise.all([redrawn('roomPeopleModal', () => _roomPeople(roomId)), on.loadSharedRoom(roomId)]);
}
