import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { askSelf } from '#core/server/own-route.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { everyAddress, isFullAddress } from '#core/shared/header-addresses.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isTableName } from '#core/shared/records.ts';
import { searched } from '#core/shared/searched.ts';
import { sendToRoom } from '#ai/chat/shared/conversations.ts';
import { ToolRefusal, type AiTool, type ToolCall } from '#ai/tools/server/door.ts';
import { aFlag, aText, inputOf, type ToolInput } from '#ai/tools/shared/tool.ts';
import { _isAiNote } from '#book/notes/shared/ai-note.ts';
import { isKeptToTeam, textOf, type Note } from '#book/notes/shared/note.ts';
import { meantType } from '#book/companies/server/door.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { _resolveEntityType } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { _roomOwnedByMe, hasDeclined, isStopped } from '../shared/room-rules.ts';
import { createRoom, type SharedRoom } from '../shared/share-routes.ts';

// Nothing leaves without a yes: both tools first show a preview, and act only on a confirmed call that matches one.

/** When each preview was shown, by what it showed. A restart forgets them. */
export const _previewed: Service<Map<string, number>> = service('the previews of shares');
const mostPreviews = 200;
const previewLifeMs = 30 * 60_000;

const _key = (...parts: string[]): string => parts.map((part) => part.trim().toLowerCase()).join('|');

function remember(app: App, key: string): void {
  const shown = app.use(_previewed).set(key, app.now());
  if (shown.size > mostPreviews) shown.delete(shown.keys().next().value!);
}

/** One preview allows one act; a failed act leaves it for another try. A person's approval stands in for a preview of any age. */
async function onceShown<Result>({ app, heldAt }: ToolCall, key: string, act: () => Promise<Result>): Promise<Result> {
  const shown = app.use(_previewed);
  const shownAt = shown.get(key);
  if (!heldAt && (shownAt === undefined || app.now() - shownAt > previewLifeMs))
    throw new ToolRefusal('Not sent: show the preview first (call without confirm), then confirm on the user’s word.');
  shown.delete(key);
  try {
    return await act();
  } catch (error) {
    if (shownAt !== undefined) shown.set(key, shownAt);
    throw error;
  }
}

const _label = (record: object): string => firstText(record, 'companyName', 'name') || personName(record) || firstText(record, 'title');
const withAddress = ({ name, email = '' }: { name?: string; email?: string }): string => (name ? `${name} <${email}>` : email);
/** Who declined a share sees nothing of it. */
const _people = (room: SharedRoom | undefined): string =>
  (room?.collaborators ?? [])
    .filter((one) => !hasDeclined(one))
    .map(withAddress)
    .filter(Boolean)
    .join(', ');

/** The record that is meant, and the newest of the user's own shared accounts of it. */
async function subjectOf(app: App, input: ToolInput): Promise<{ type: string; id: string; name: string; room: SharedRoom | undefined }> {
  const [named, id] = [firstText(input, 'entity_type'), firstText(input, 'entity_id')];
  // An account is a company or a partner, and a deal an opportunity.
  const type =
    [named, meantType(app.store, _resolveEntityType(named) ?? '', id)].find((one) => isTableName(one) && app.store.get(one, id)) ?? '';
  const record = isTableName(type) ? app.store.get(type, id) : null;
  if (!record) throw new ToolRefusal(`No ${named || 'record'} with id ${id || '(none)'}. Find it with search_records first.`);
  const isOwn = (room: SharedRoom): boolean => _roomOwnedByMe(room, app.loadConfig()) && !isStopped(room);
  const changedAt = (room: SharedRoom): string => firstText(room, 'updatedAt', 'createdAt');
  const rooms = (await app.store.find('shared_room', { rootOriginId: id, rootType: type })).filter(isOwn);
  return { type, id, name: _label(record) || id, room: rooms.toSorted((a, b) => changedAt(b).localeCompare(changedAt(a)))[0] };
}

interface Recipient {
  email: string;
  name: string;
  /** Of the contact; empty for somebody who was given by their address. */
  id: string;
}

async function resolveRecipient({ store }: App, to: string): Promise<Recipient> {
  if (!to) throw new ToolRefusal('Who should receive it? An email address, or a contact’s name.');
  // "Ann Lee <ann@x.example>" is how the previews write a person.
  const [address = to, another] = to.match(everyAddress) ?? [];
  if (isFullAddress(address) && !another) return { email: address.toLowerCase(), name: '', id: '' };
  const wanted = searched(to);
  const holding: Recipient[] = [];
  await eachInSteps(await store.findLiteSoon('contact', ['name', 'firstName', 'lastName', 'email']), (contact) => {
    const [name, email] = [_label(contact), firstText(contact, 'email').toLowerCase()];
    if (email && searched(name).includes(wanted)) holding.push({ email, name, id: contact.id });
  });
  const exact = holding.filter(({ name }) => searched(name) === wanted);
  const found = exact.length ? exact : holding;
  if (found.length > 1) throw new ToolRefusal(`Several people match "${to}": ${found.slice(0, 5).map(withAddress).join(', ')}. Which one?`);
  if (!found[0]) throw new ToolRefusal(`No contact named "${to}" with an email on file. Give the email address.`);
  return found[0];
}

/** What is to be shared with whom; `already` says that they have it. */
async function shareMeant(app: App, input: ToolInput) {
  const [subject, recipient] = [await subjectOf(app, input), await resolveRecipient(app, firstText(input, 'to'))];
  const { name, room } = subject;
  const who = recipient.name || recipient.email;
  const isOnIt = room?.collaborators?.find(({ email }) => email?.trim().toLowerCase() === recipient.email);
  if (isOnIt && hasDeclined(isOnIt))
    throw new ToolRefusal(`${who} declined ${name}. Only they can take it up again, among the shares in their own zovira.`);
  return { ...subject, recipient, message: firstText(input, 'message'), already: isOnIt ? `${name} is already shared with ${who}` : '' };
}

async function shareRecord(input: ToolInput, call: ToolCall): Promise<string> {
  const { app } = call;
  const { type, id, name, room, recipient, message, already } = await shareMeant(app, input);
  const key = _key('share', type, id, recipient.email);

  if (input['confirm'] !== true) {
    remember(app, key);
    if (already) return `${already} (room ${room?.id}, with ${_people(room)}). Nothing to send.`;
    const how = room
      ? `by adding them to the existing shared account (already with ${_people(room) || 'nobody'})`
      : 'as a new shared account';
    const invite = `An invite email goes to them${phrase(' with your note: "', message.slice(0, 200), '"')}`;
    return `PREVIEW — not sent. Share ${type} "${name}" with ${withAddress(recipient)} ${how}. ${invite}. They will see the record and its shared cards in their own zovira. Ask the user to confirm, then call share_record again with confirm:true.`;
  }
  return onceShown(call, key, async () => {
    if (already) return `${already}.`;
    const made = await askSelf(app, createRoom, {
      rootType: type,
      rootId: id,
      includeContactIds: [],
      recipientContactIds: recipient.id ? [recipient.id] : [],
      recipientMeta: [{ ...recipient, label: recipient.name || recipient.email, invite: true }],
      message,
      draft: false,
    });
    const invite = made.mailErrors?.length ? `The invite did not go (${made.mailErrors.join('; ')})` : 'Invite sent';
    return `Shared ${type} "${name}" with ${withAddress(recipient)}. ${invite}${phrase(' · shared account ', made.roomId ?? made.room?.id ?? made.id)}.`;
  });
}

const writtenAt = (note: Note): string => firstText(note, 'createdAt', 'date');

/** A note of the record as a message: the one named, else the newest that there was when the user was asked. */
async function noteText(
  { app, heldAt }: ToolCall,
  { type, id, name }: { type: string; id: string; name: string },
  noteId: string,
): Promise<string> {
  const isOwn = ({ entityType, entityId, contactId, companyId }: Note): boolean =>
    (entityType === type && entityId === id) ||
    (type === 'contact' && contactId === id) ||
    (type === 'company' && !entityType && companyId === id);
  const all = await app.store.findAny('note', { entityId: [id], contactId: [id], companyId: [id] });
  const notes = all.filter((note) => isOwn(note) && !note.system && textOf(note).trim() && (!heldAt || writtenAt(note) <= heldAt));
  // What is kept to the team goes out only when it is named, and so does what an AI wrote from it.
  const mayLeave = notes.filter((one) => !isKeptToTeam(one) && !_isAiNote(one));
  const note = noteId ? notes.find((one) => one.id === noteId) : mayLeave.toSorted((a, b) => writtenAt(b).localeCompare(writtenAt(a)))[0];
  if (!note) throw new ToolRefusal(noteId ? `No note ${noteId} on "${name}".` : `No notes on "${name}" to send.`);
  return `Note from ${localDayOf(writtenAt(note))}:\n${textOf(note).trim()}`;
}

async function messageMeant(input: ToolInput, call: ToolCall) {
  const subject = await subjectOf(call.app, input);
  const { name, room } = subject;
  if (!room)
    throw new ToolRefusal(`"${name}" is not shared with anyone yet, so there is nobody to send to. Share it first (share_record).`);
  if (!_people(room)) throw new ToolRefusal(`"${name}" has a shared account but nobody is on it yet.`);
  const noteId = firstText(input, 'note_id');
  const isNote = Boolean(noteId) || input['latest_note'] === true;
  const text = isNote ? await noteText(call, subject, noteId) : firstText(input, 'text');
  if (!text) throw new ToolRefusal('What should it say? Give the text, or ask for the latest note.');
  return { name, room, text, isNote };
}

async function sendToShared(input: ToolInput, call: ToolCall): Promise<string> {
  const { name, room, text, isNote } = await messageMeant(input, call);
  const key = _key('send', room.id, text);
  if (input['confirm'] !== true) {
    remember(call.app, key);
    const shown = text.length > 1200 ? `${text.slice(0, 1200)}…` : text;
    return `PREVIEW — not sent. To ${_people(room)} (the people on "${name}"), as a chat message in that shared account:\n\n"${shown}"\n\nAsk the user to confirm, then call send_to_shared again with confirm:true.`;
  }
  await onceShown(call, key, () => askSelf(call.app, sendToRoom, { roomId: room.id, text }));
  return `Sent to ${_people(room)} in the "${name}" shared account${isNote ? ' (the note)' : ''}.`;
}

const twoSteps =
  'TWO STEPS, ALWAYS: FIRST CALL IT WITHOUT confirm AND SHOW THE USER THE PREVIEW (RECORD, RECIPIENT AND WHAT GOES OUT). CALL IT AGAIN WITH confirm true ONLY AFTER THE USER EXPLICITLY SAYS YES. NEVER SET confirm ON THE FIRST CALL.';
const subject = {
  entity_type: aText('company, contact, partner, opportunity and so on; company when the user says to share the account.'),
  entity_id: aText('The record’s id, as search_records or get_record_context gave it.'),
};
const confirm = aFlag('True only after the user has seen the preview and said yes.');

export const SHARE_RECORD_TOOL: AiTool = {
  name: 'share_record',
  description: `Shares a record with a person on any domain. They get an invite email, and open the shared account in their own app. ${twoSteps}`,
  input_schema: inputOf(
    {
      ...subject,
      to: aText('An email address, or a contact’s name.'),
      message: aText('A note for the invite, in the user’s words.'),
      confirm,
    },
    'entity_type',
    'entity_id',
    'to',
  ),
  needs: createRoom,
  async foresee(input, { app }) {
    const { type, name, recipient, message, already } = await shareMeant(app, input);
    if (already) throw new ToolRefusal(`${already}.`);
    return `shares the ${singularLabel(type).toLowerCase()} ${name} with ${withAddress(recipient)}${phrase(', who is told: “', message, '”')}`;
  },
  run: shareRecord,
};

export const SEND_TO_SHARED_TOOL: AiTool = {
  name: 'send_to_shared',
  description: `Sends a message or a note to the people that a record is shared with; teammates and outside partners alike receive it in their app. A record that is not shared yet is refused: use share_record. ${twoSteps}`,
  input_schema: inputOf(
    {
      ...subject,
      text: aText('The message, in the user’s words; left out when a note is sent.'),
      latest_note: aFlag('Sends the record’s most recent note in place of a message.'),
      note_id: aText('Sends this note in place of a message.'),
      confirm,
    },
    'entity_type',
    'entity_id',
  ),
  needs: sendToRoom,
  async foresee(input, call) {
    const { name, room, text } = await messageMeant(input, call);
    return `sends to ${_people(room)}, with whom ${name} is shared: “${text}”`;
  },
  run: sendToShared,
};
