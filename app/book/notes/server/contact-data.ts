import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { type AnyRecord, newId, tableName } from '#core/shared/records.ts';
import { companies } from '#book/companies/server/door.ts';
import { people } from '#book/contacts/server/door.ts';
import { contactData, recordNotes, saveContactData } from '../shared/contact-data.ts';
import type { Note } from '../shared/note.ts';
import { notes } from './door.ts';

async function notesOfPeople({ store, use }: App, companyId: string): Promise<Note[]> {
  const members = new Map((await use(people).of({ companyId })).map((member) => [member.id, member]));
  const found = await store.findAny('note', { entityId: [...members.keys()] });
  return found.map((note) => {
    const { id: contactId = '', name: contactName = '' } = members.get(note.entityId ?? '') ?? {};
    return { ...note, contactId, contactName };
  });
}

const text = z.string().optional();
const change = { type: z.enum(['company', 'contact']), key: z.string().trim().min(1), fields: z.record(z.string(), z.unknown()) };

export const answerContactData: Answered[] = [
  answer(contactData, { domain: text, email: text }, async ({ domain, email }, { store, use }) => {
    const entityType = email ? 'contact' : 'company';
    const record = (await use(notes)._findEntityForKey(entityType, email || domain || '')) as AnyRecord | null;
    if (!record) return {};
    const { notes: _typedInForm, ...fields } = record;
    const listed = (await store.find('note', { entityType, entityId: record.id })).filter(({ origin }) => origin !== 'entity-note');
    return { ...fields, ...(listed.length > 0 && { notes: listed }) };
  }),
  answer(saveContactData, change, async ({ type, key, fields: { notes: list, id: _id, ...fields } }, { store, use }) => {
    const stored = await use(notes)._findEntityForKey(type, key);
    if (!stored && type === 'company') return refuse(404, `No company at ${key} is on file.`);
    if (!stored && !isFullAddress(key)) return refuse(400, `“${key}” is no full email address.`);
    const base = stored ?? { id: newId('Cont-', 8), email: key };
    const { id } = await store.put(tableName(type), { ...base, ...fields }, { onlyChanges: true });
    if (!stored) await use(companies).joinNamed('contact', [id]);
    if (Array.isArray(list)) await use(notes)._syncEntityNotes(type, id, list);
    return { ok: true, entityId: id };
  }),
  answer(recordNotes, { id: z.string().min(1), people: z.coerce.number().pipe(z.literal(1)).optional() }, async (sent, app) => ({
    ok: true,
    notes: await (sent.people ? notesOfPeople(app, sent.id) : app.store.find('note', { entityId: sent.id })),
  })),
];
