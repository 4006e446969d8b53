/** Several people in one conversation. Messages decides what a group is, and its scripts can't make one. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { greetedAs } from '#book/contacts/shared/called-name.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _smsPhonesOf, type Phone } from '../shared/phone.ts';
import { groupThread, sendToGroup, type Group, type GroupSent } from '../shared/routes.ts';
import { heldTo, lineOf, messagesDb, numberOf, selectMessages, type Message, type MessagesDb } from './messages-db.ts';
import { onlyOnMac, unsure } from './send.ts';

interface Member {
  id: string;
  name: string;
  first: string;
  email: string;
}
type Person = Member & { number: Phone };

function membersOf({ store }: App, contacts: string | readonly string[]): { people: Person[]; missing: Member[] } {
  const ids = [
    ...new Set(
      String(contacts)
        .split(',')
        .flatMap((id) => id.trim() || []),
    ),
  ].slice(0, 12);
  const members = { people: [] as Person[], missing: [] as Member[] };
  for (const contact of ids.flatMap((id) => store.get('contact', id) ?? [])) {
    const name = displayName('contact', contact) || contact.id;
    const member = {
      id: contact.id,
      name,
      first: greetedAs(contact) || name.split(' ')[0]!,
      email: contact.email?.trim().toLowerCase() ?? '',
    };
    const [number] = _smsPhonesOf(contact);
    if (number) members.people.push({ ...member, number });
    else members.missing.push(member);
  }
  return members;
}

function personWith(handle: string, people: readonly Person[]): Person | undefined {
  const id = handle.trim().toLowerCase();
  return people.find(({ email, number }) => (id.indexOf('@') > 0 ? email === id : number.digits === numberOf(id)));
}

/** A couple may have one number for both. */
const numbersOf = (people: readonly Person[]): Set<string> => new Set(people.map(({ number }) => number.e164));

interface Chat {
  id: number;
  guid: string;
  name: string;
  handles: string | null;
}

/** The group of exactly these people that was active last. */
async function findGroup({ query }: MessagesDb, people: readonly Person[]): Promise<Chat | undefined> {
  const numbers = numbersOf(people);
  if (numbers.size < 2) return undefined;
  const chats = await query<Chat>(`SELECT c.ROWID AS id, c.guid, IFNULL(c.display_name, '') AS name,
    (SELECT group_concat(h.id, '|') FROM chat_handle_join j JOIN handle h ON h.ROWID = j.handle_id WHERE j.chat_id = c.ROWID) AS handles
    FROM chat c WHERE c.style = 43 ORDER BY (SELECT MAX(message_date) FROM chat_message_join WHERE chat_id = c.ROWID) DESC`);
  return chats?.find(({ handles }) => {
    const among = new Set(handles?.split('|').map((handle) => personWith(handle, people)?.number.e164));
    return !among.has(undefined) && among.size === numbers.size;
  });
}

async function threadOf({ query }: MessagesDb, chat: Chat, people: readonly Person[], limit: unknown): Promise<Group['rows']> {
  const read = (more: string): Promise<Message[] | null> =>
    query(`${selectMessages} JOIN chat_message_join j ON j.message_id = m.ROWID WHERE j.chat_id = ${Number(chat.id)} ${more}
      ORDER BY m.ROWID DESC LIMIT ${heldTo(limit, 80, 200)}`);
  // An old database knows no reactions.
  const messages = (await read('AND IFNULL(m.associated_message_type, 0) = 0')) ?? (await read('')) ?? [];
  const whoOf = ({ mine, handle }: Message): string => (mine ? 'You' : personWith(handle ?? '', people)?.first || handle || 'Someone');
  return messages.toReversed().map((message) => ({ ...lineOf(message), who: whoOf(message) }));
}

const toChat = 'on run argv\ntell application "Messages" to send (item 1 of argv) to chat id (item 2 of argv)\nend run';

async function send(app: App, contacts: string | readonly string[], words: string): Promise<GroupSent | Reply> {
  const [programs, db] = [app.use(systemPrograms), app.use(messagesDb)];
  const refused = (status: number, error: string): Reply => refuse(status, error, { status });
  if (!words) return refused(400, 'Write something first.');
  if (words.length > 2000) return refused(400, 'That is too long for a text.');
  if (programs.platform !== 'darwin') return refused(400, onlyOnMac);
  const { people, missing } = membersOf(app, contacts);
  const without = missing.map(({ first }) => first).join(' and ');
  if (people.length < 2) return refused(400, without ? `No mobile number for ${without}.` : 'A group text needs two people with a number.');

  const told = { ok: true, people: people.length, skipped: missing.map(({ name }) => name) } as const;
  const canRead = await db._smsDbProbe();
  const guid = canRead && (await findGroup(db, people))?.guid;
  if (guid) {
    const ran = await programs.script(toChat, [words, guid]);
    if (ran.ok) {
      app.log(`[sms-group] sent to a group of ${people.length} (${words.length} chars)`);
      return { ...told, mode: 'sent', at: new Date(app.now()).toISOString() };
    }
    if (ran.why === 'timeout') return refused(502, unsure);
    app.log(`[sms-group] the group would not take it (${ran.error.slice(0, 120)}); opening a new one in Messages`);
  }
  const address = `sms:/open?addresses=${[...numbersOf(people)]}&body=${encodeURIComponent(words)}`;
  if (!(await programs.run('/usr/bin/open', [address], { patienceMs: 10_000 })).ok)
    return refused(502, 'Messages would not open. Open it once and check you are signed in.');
  app.log(`[sms-group] opened a new group of ${people.length} in Messages for the agent to send`);
  return { ...told, mode: 'draft', canRead };
}

export const answerGroup: Answered[] = [
  answer(groupThread, { contacts: z.string(), limit: z.string().optional() }, async ({ contacts, limit }, app) => {
    const db = app.use(messagesDb);
    const { people, missing } = membersOf(app, contacts);
    const canRead = await db._smsDbProbe();
    const chat = canRead ? await findGroup(db, people) : undefined;
    return {
      ok: true,
      canRead,
      platform: app.use(systemPrograms).platform,
      people: people.map(({ id, name, first, number }) => ({ id, name, first, phone: number.display })),
      missing: missing.map(({ id, name }) => ({ id, name })),
      group: chat ? { guid: chat.guid, name: chat.name } : null,
      rows: chat ? await threadOf(db, chat, people, limit) : [],
    };
  }),
  answer(sendToGroup, { contacts: z.union([z.string(), z.array(z.string())]), text: z.string() }, ({ contacts, text }, app) =>
    send(app, contacts, text.trim()),
  ),
];
