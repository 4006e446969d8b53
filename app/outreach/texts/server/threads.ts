import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { nameIndex } from '#book/search/server/door.ts';
import { lastTen } from '../shared/phone.ts';
import type { RecentText } from '../shared/routes.ts';
import { forMessages } from './attachments.ts';
import type { ThreadRead } from './door.ts';
import { CACHE_MS, handlesOf, heldTo, inNoGroup, lineOf, messagesDb, numberOf, selectMessages, type Message } from './messages-db.ts';

export async function _smsThread(app: App, number: string, limit?: number): Promise<ThreadRead> {
  const db = app.use(messagesDb);
  if (lastTen(number).length < 7) return { ok: false, reason: 'no number' };
  if (!(await db._smsDbProbe())) return { ok: false, reason: 'no-access' };
  const handles = await handlesOf(db, (one) => one === numberOf(number));
  if (!handles.length) return { ok: true, rows: [], handles: 0 };
  const statement = `${selectMessages} WHERE m.handle_id IN (${handles}) AND ${inNoGroup} ORDER BY m.ROWID DESC LIMIT ${heldTo(limit, 120, 400)}`;
  const messages = (await db.query<Message>(statement)) ?? [];
  const filesOf = await forMessages(
    db,
    messages.map(({ id }) => id),
  );
  const rows = messages.toReversed().map((message) => {
    const [line, files = []] = [lineOf(message), filesOf.get(message.id)];
    return { ...line, attachment: line.attachment || files.length > 0, service: message.service, files };
  });
  return { ok: true, rows, handles: handles.length };
}

/** Gives a function that finds the contacts who have a number, or an address that texts came from, by the index of names. */
export async function contactsByHandle({ store, use }: App): Promise<(handle: string) => Contact[]> {
  const names = await use(nameIndex)();
  return (handle) => {
    const found = handle.includes('@') ? names.withAddress(handle) : /^\+?\d{10,}$/.test(handle) ? names.withPhone(handle) : [];
    return found.flatMap(({ type, id }) => (type === 'contact' && store.get('contact', id)) || []);
  };
}

export const lastRecent: Service<{ at: number; texts: RecentText[] }> = service('the recent texts');

export async function _smsRecent(app: App): Promise<RecentText[]> {
  const [db, kept] = [app.use(messagesDb), app.use(lastRecent)];
  if (Math.abs(app.now() - kept.at) < CACHE_MS) return kept.texts;
  if (!(await db._smsDbProbe())) return [];
  const withNumber = await contactsByHandle(app);
  const known: number[] = [];
  await eachInSteps((await db.query<{ row: number; id: string }>('SELECT ROWID AS row, id FROM handle')) ?? [], ({ row, id }) => {
    if (!String(id).includes('@') && withNumber(numberOf(String(id))).length) known.push(Number(row));
  });
  const newest = `SELECT MAX(m.ROWID) FROM message m WHERE m.handle_id IN (${known}) AND ${inNoGroup} GROUP BY m.handle_id`;
  const messages = known.length
    ? await db.query<Message>(`${selectMessages} WHERE m.ROWID IN (${newest}) ORDER BY m.ROWID DESC LIMIT 40`)
    : [];
  const texts = new Map<string, RecentText>();
  for (const message of messages ?? []) {
    const [contact] = withNumber(numberOf(message.handle ?? ''));
    if (!contact || texts.has(contact.id)) continue;
    const { at, fromMe, text, attachment } = lineOf(message);
    const name = displayName('contact', contact) || contact.id;
    texts.set(contact.id, { contactId: contact.id, name, at, fromMe, text: text || '(an attachment)', attachment });
  }
  return Object.assign(kept, { at: app.now(), texts: [...texts.values()].slice(0, 15) }).texts;
}
