import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { importLog, listAccounts, recordImports, type Row } from '#book/imports/server/door.ts';
import { placeOfPerson } from '#book/imports/shared/people-rows.ts';
import { lists } from '#book/lists/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _geoParseLoc, placeTyped, type Location } from '#insight/maps/shared/location.ts';
import { eventMail, sendQueue } from '#outreach/sequences/server/door.ts';
import { activeStatuses, hasStatus } from '#outreach/sequences/shared/scheduled-email.ts';
import type { EventRecord } from '../../shared/event.ts';
import {
  changeProspects,
  eventProspects,
  importProspects,
  type Prospect,
  type ProspectRow,
  prospectsNearby,
  resetProspects,
} from '../../shared/prospects.ts';
import type { FoundEvent } from '../door.ts';
import { cutSends } from '../guests.ts';
import { _evRecById } from '../records.ts';
import { _evInviteMap } from './invite-map.ts';
import { changeRoster, gone, listsOf, takeFromLists, toFind } from './roster.ts';

const recordId = z.string();
const ids = z.array(z.string()).optional();
const flag = z.boolean().optional();

/** An event that people are invited to no more leaves their sequence free for the next. */
async function freeSequence({ store }: App, contactIds: Iterable<string>, sequenceId: string): Promise<void> {
  for (const id of contactIds) {
    if (sequenceId && store.get('contact', id)?.currentSequence === sequenceId) await store.patch('contact', id, { currentSequence: '' });
    const due = pause();
    if (due) await due;
  }
}

async function resetInvites(app: App, { inviteSeqId = '' }: EventRecord): Promise<{ contacts: number; cancelled: number }> {
  const rows = inviteSeqId ? await app.store.find('scheduled_email', { sequenceId: inviteSeqId }) : [];
  const counted = rows.filter(({ invHidden, contactId }) => !invHidden && contactId);
  const waiting = counted.filter((row) => hasStatus(row, [...activeStatuses, 'handed']));
  const cancelled = await app.use(sendQueue).cancel(waiting, 'invite history reset');
  const people = new Set<string>();
  for (const { id, contactId = '' } of counted) {
    // A mail that is going out at this moment stays in sight.
    if (app.store.get('scheduled_email', id)?.status === 'processing') continue;
    await app.store.patch('scheduled_email', id, { invHidden: true });
    people.add(contactId);
    const due = pause();
    if (due) await due;
  }
  await freeSequence(app, people, inviteSeqId);
  return { contacts: people.size, cancelled };
}

/** Where an event is, by whichever of its fields names a place. */
function placeOf(event: EventRecord): Location | undefined {
  const [city, state] = [firstText(event, 'city'), firstText(event, 'state')];
  const texts = [city && `${city}, ${state}`, ...['address', 'location', 'venue'].map((field) => firstText(event, field))];
  return texts.map((text) => (text ? _geoParseLoc(text) : undefined)).find(Boolean);
}

async function nearby(app: App, { rec }: FoundEvent, typed: string) {
  const place = placeTyped(typed) ?? placeOf(rec);
  if (!place) return { ok: true as const, noGeo: true, contacts: [] };
  const { byC } = await _evInviteMap(app, rec, rec.id);
  const guests = await app.store.find('lead', { eventId: rec.id });
  const known = new Set([
    ...(rec.eventProspects ?? []),
    ...(rec._prospectsRemoved ?? []),
    ...Object.keys(byC),
    ...guests.flatMap(({ contactId, email }) => [contactId ?? '', comparable(email)]),
  ]);
  const contacts = await app.use(lists).contactsNear(place, ({ id, email }) => known.has(id) || known.has(comparable(email)));
  return { ok: true as const, ...place, contacts };
}

function personIn({ companyUrl: _url, companyIndustry: _industry, ...row }: ProspectRow, hasCompany: boolean): Row {
  return onlyFilled(placeOfPerson(row, hasCompany));
}

async function takeRows(app: App, event: string, rows: readonly ProspectRow[]) {
  const people: Row[] = [];
  const { coFor, counts } = await app.use(listAccounts).forRows({ mayCreate: true, takesPartners: true });
  for (const given of rows) {
    const row = Object.fromEntries(Object.entries(given).map(([field, value]) => [field, value.trim()]));
    const due = pause();
    if (due) await due;
    if (!/^[^\s@]+@[^\s@]+$/.test(row['email'] ?? '')) continue;
    const account = accountWith(app.store, (await coFor(row))?.id);
    const places = { companyCity: row['city'], companyState: row['state'] };
    const missing = Object.entries(places).filter(([field, value]) => account && value && !firstText(account.record, field));
    if (account && missing.length) await app.store.patch(account.type, account.id, Object.fromEntries(missing));
    people.push({
      ...personIn(row, Boolean(account)),
      ...(account && { companyId: account.id, company: account.name }),
    });
  }
  const taken = people.length
    ? await app.use(recordImports).take({ type: 'contact', matchKey: 'email', rows: people, onFile: 'fill' })
    : undefined;
  if (taken) {
    const { summary, items } = taken;
    await app.use(importLog)._recordImportLog({ kind: 'upload', label: `Prospects of ${event}`, entityType: 'contact', summary, items });
  }
  return {
    contactIds: taken?.ids ?? [],
    newContacts: taken?.summary.created ?? 0,
    newCompanies: counts.companiesCreated,
    skipped: rows.length - people.length,
  };
}

export const answerProspects: Answered[] = [
  answer(eventProspects, { recordId }, async (sent, app) => {
    const found = _evRecById(app, sent.recordId);
    if (!found) return refuse(404, gone);
    const linked = listsOf(app, sent.recordId);
    const rec = await takeFromLists(app, found, linked);
    const map = await _evInviteMap(app, rec, rec.id);
    const listed = new Set(rec.eventProspects);
    const contacts = app.store.findLeanIds('contact', [...listed]);
    const invites = app.store.get('sequence', map.invSeq);
    const invitation = invites && (await app.use(eventMail).invitationOf(invites));
    const answered = new Set(contacts.flatMap((contact) => (invitation?.answerOf(contact) ? contact.id : [])));
    const prospects = contacts.map((contact): Prospect => {
      const [jobTitle, company] = [firstText(contact, 'jobTitle', 'title'), firstText(contact, 'company')];
      const name = displayName('contact', contact);
      return { id: contact.id, name, email: contact.email ?? '', company, jobTitle, status: map.statusOf(contact) };
    });
    return {
      ok: true,
      prospects: prospects.sort((a, b) => a.name.localeCompare(b.name)),
      inviteSeqId: invites?.id ?? '',
      uninvitedIds: prospects.filter(({ id, status }) => status === 'prospect' && !answered.has(id)).map(({ id }) => id),
      wanted: await toFind(app, rec, linked),
      removedCount: (rec._prospectsRemoved ?? []).filter((id) => !listed.has(id)).length,
      lists: linked,
    };
  }),
  answer(
    changeProspects,
    { recordId, add: ids, remove: ids, clearAll: flag, clearWanted: flag, resetRemoved: flag, removeWanted: ids },
    async ({ recordId: id, add, remove = [], clearAll, clearWanted, resetRemoved, removeWanted = [] }, app) => {
      const found = _evRecById(app, id);
      if (!found) return refuse(404, gone);
      const { inviteSeqId = '', eventProspects: all = [] } = found.rec;
      await changeRoster(app, id, { ...(add && { add }), remove: clearAll ? all : remove });
      const dropped = clearWanted ? (await toFind(app, found.rec, listsOf(app, id))).map(({ key }) => key) : removeWanted;
      const now = _evRecById(app, id)?.rec;
      const fields: Partial<EventRecord> = {
        ...(resetRemoved && { _prospectsRemoved: [] }),
        ...(dropped.length > 0 && { _wantedGone: [...new Set([...(now?._wantedGone ?? []), ...dropped])] }),
      };
      if (Object.keys(fields).length) await app.store.patch(found.type, id, fields as Partial<AnyRecord>);
      if (!remove.length) return { ok: true };
      const cancelledSends = inviteSeqId ? await cutSends(app, remove, [inviteSeqId], 'taken off the event’s list') : 0;
      await freeSequence(app, remove, inviteSeqId);
      return { ok: true, cancelledSends };
    },
  ),
  answer(resetProspects, { recordId }, async (sent, app) => {
    const found = _evRecById(app, sent.recordId);
    return found ? { ok: true, ...(await resetInvites(app, found.rec)) } : refuse(404, gone);
  }),
  answer(prospectsNearby, { recordId, q: z.string().optional() }, ({ recordId: id, q = '' }, app) => {
    const found = _evRecById(app, id);
    return found ? nearby(app, found, q.trim()) : refuse(404, gone);
  }),
  answer(importProspects, { recordId, rows: z.array(z.record(z.string(), z.string())).max(5000) }, async ({ recordId: id, rows }, app) => {
    const found = _evRecById(app, id);
    if (!found) return refuse(404, gone);
    const { contactIds, ...counts } = await takeRows(app, displayName(found.type, found.rec), rows);
    const changed = await changeRoster(app, id, { add: contactIds });
    return changed ? { ok: true, added: changed.added, ...counts } : refuse(404, gone);
  }),
];
