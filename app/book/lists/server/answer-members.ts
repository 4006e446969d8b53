import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { anyRecords, customTypes, type AnyFound } from '#book/records/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { whyNoMail } from '#outreach/sequences/server/door.ts';
import { changeMembers, listMembers, listRecipients, type Member, type MemberChange, type Wanted } from '../shared/member-routes.ts';
import { findList, noSuchList, type StoredList } from './answer-lists.ts';
import { filteredIds } from './members.ts';

const memberTypes = new Set(['contact', 'company', 'partner', 'opportunity', 'lead']);

export function linkedTo({ store, use }: App, listId: string): AnyFound[] {
  return [...use(anyRecords).find(store.getLinked(listId)).values()];
}

export function memberOf(contact: Fields & { id: string }): Member {
  const name = displayName('contact', contact);
  const [email, jobTitle, company] = [firstText(contact, 'email'), firstText(contact, 'jobTitle', 'title'), firstText(contact, 'company')];
  return { id: contact.id, name, email, jobTitle, company };
}

/** A view may show most of a large book. */
const atOnce = 100;

/** What the saved view that a list was made from shows now, beside what is linked to the list. */
async function byView(app: App, { record }: StoredList): Promise<{ people: Member[]; others: number }> {
  const linked = new Set(app.store.getLinked(record.id));
  const ids = (await filteredIds(app, record)).filter((id) => !linked.has(id));
  if (record.entityType?.trim() !== 'contact') return { people: [], others: ids.length };
  const people: Member[] = [];
  for (let at = 0; at < ids.length; at += atOnce) {
    await pause();
    for (const contact of app.store.findLeanIds('contact', ids.slice(at, at + atOnce)))
      people.push({ ...memberOf({ ...contact }), byView: true });
  }
  return { people, others: 0 };
}

/** People to be found stand on the list itself, in a field that no grid shows. */
export function wantedOf({ record }: StoredList): Wanted[] {
  return Array.isArray(record['_wanted']) ? (record['_wanted'] as Wanted[]) : [];
}

const ids = z.array(z.string()).optional();
const flag = z.boolean().optional();

export const answerMembers: Answered[] = [
  answer(listMembers, { recordId: z.string() }, async ({ recordId }, app) => {
    const list = findList(app, recordId);
    if (!list) return noSuchList();
    const linked = linkedTo(app, recordId);
    const { people, others } = await byView(app, list);
    const types = app.use(customTypes).all();
    const isEvent = (type: string): boolean =>
      type === 'marketing_event' || type === 'event' || Boolean(types.get(type)?.capabilities?.includes('event'));
    return {
      ok: true,
      members: [...linked.flatMap(({ type, record }) => (type === 'contact' ? [memberOf(record)] : [])), ...people],
      wanted: wantedOf(list),
      events: linked
        .filter(({ type }) => isEvent(type))
        .map(({ type, record }) => ({ id: record.id, name: firstText(record, 'name', 'title', 'id'), entityType: type })),
      others: linked.filter(({ type }) => type !== 'contact' && memberTypes.has(type)).length,
      othersByView: others,
    };
  }),
  answer(listRecipients, { recordId: z.string() }, async ({ recordId }, app) => {
    const list = findList(app, recordId);
    if (!list) return noSuchList();
    const linked = linkedTo(app, recordId).flatMap(({ type, record }) => (type === 'contact' ? [memberOf(record)] : []));
    const addresses = new Set<string>();
    const leftOut: { name: string; why: string }[] = [];
    for (const { name, email } of [...linked, ...(await byView(app, list)).people]) {
      const why = email ? await whyNoMail(app, email) : 'no email address';
      if (why) leftOut.push({ name, why });
      else addresses.add(comparable(email));
      await pause();
    }
    return { ok: true, addresses: [...addresses], leftOut };
  }),
  answer(
    changeMembers,
    { recordId: z.string(), add: ids, remove: ids, clearAll: flag, clearWanted: flag, removeWanted: ids },
    async (sent, app) => {
      const list = findList(app, sent.recordId);
      if (!list) return noSuchList();
      await changeLinks(app, sent);
      await changeWanted(app, list, sent);
      return { ok: true };
    },
  ),
];

async function changeLinks(app: App, { recordId, add = [], remove = [], clearAll }: MemberChange): Promise<void> {
  const { store } = app;
  const all = clearAll ? linkedTo(app, recordId).flatMap(({ type, record }) => (memberTypes.has(type) ? record.id : [])) : [];
  for (const id of [...all, ...remove]) {
    await pause();
    await store.unlink(recordId, id);
  }
  for (const id of add) {
    await pause();
    await store.link(recordId, id);
  }
}

async function changeWanted({ store }: App, list: StoredList, { clearWanted, removeWanted = [] }: MemberChange): Promise<void> {
  if (!clearWanted && !removeWanted.length) return;
  const left = clearWanted ? [] : wantedOf(list).filter(({ key }) => !removeWanted.includes(key));
  await store.patch(list.type, list.record.id, { _wanted: left });
}
