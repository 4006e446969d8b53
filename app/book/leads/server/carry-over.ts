/** What was kept of a lead goes to the contact that they became. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName } from '#core/shared/records.ts';
import { savePhoto } from '#book/contacts/shared/photo-routes.ts';
import { belongsTo } from '#book/deals/shared/belongs-to.ts';
import { refileDocument } from '#book/documents/shared/document.ts';
import { lists } from '#book/lists/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { enrolment } from '#outreach/sequences/server/door.ts';
import type { Lead } from '../shared/lead.ts';
import { leadActivities } from './door.ts';

export interface CarriedOver {
  movedNotes: number;
  movedMail: number;
}

const bySystem = { actor: 'system' };
/** Runs a part of the work; what fails is logged, and leaves the rest. */
type Attempt = (work: () => unknown) => Promise<boolean>;

async function moveNotes({ store }: App, lead: Lead, contactId: string, attempt: Attempt): Promise<number> {
  const fields = { entityType: 'contact', entityId: contactId, convertedFromLead: lead.id };
  let moved = 0;
  for (const { id } of await store.find('note', { entityType: 'lead', entityId: lead.id }))
    if (await attempt(() => store.patch('note', id, fields as object, bySystem))) moved += 1;
  return moved;
}

async function moveSentMail({ store }: App, lead: Lead, contactId: string, attempt: Attempt): Promise<number> {
  let moved = 0;
  for (const table of ['email_send', 'scheduled_email'] as const)
    for (const { id } of await store.find(table, { contactId: lead.id }))
      if (await attempt(() => store.patch(table, id, { contactId }))) moved += 1;
  return moved;
}

async function moveReceivedMail({ store }: App, lead: Lead, contactId: string, attempt: Attempt): Promise<number> {
  const address = lead.email?.trim().toLowerCase();
  const own: string[] = [];
  await eachInSteps(address ? await store.findAny('email', { addr: [address], to: [address] }) : [], (mail) => {
    // Mail that another contact claims is never taken over.
    if (!mail.contactId && String(mail.addr || mail.to).toLowerCase() === address) own.push(mail.id);
  });
  let moved = 0;
  for (const id of own) if (await attempt(() => store.patch('email', id, { contactId }, bySystem))) moved += 1;
  return moved;
}

/** The opens and clicks of their mails. */
async function moveTracking({ store }: App, lead: Lead, contactId: string): Promise<void> {
  for (const { id } of await store.find('email_track', { contactId: lead.id }))
    await store.patch('email_track', id, { contactId }, bySystem);
  const theirs = { contactId, entityType: 'contact', entityId: contactId };
  for (const { id } of await store.findAny('engagement_signal', { contactId: [lead.id], entityId: [lead.id] }))
    await store.patch('engagement_signal', id, theirs, bySystem);
}

/** What is proposed for the lead and waits for a yes. */
async function moveProposals({ store }: App, lead: Lead, contactId: string): Promise<void> {
  const record = { entityType: 'contact', entityId: contactId };
  for (const { id, entityType } of await store.find('automation_pending', { entityId: lead.id, status: 'pending', ruleId: 'qvl' }))
    if (entityType === 'lead') await store.patch('automation_pending', id, record, bySystem);
}

/** What was written for the lead and has not left names the lead as its record. */
async function moveDrafts({ store }: App, lead: Lead, contactId: string): Promise<void> {
  const contactEmail = [lead.email?.trim().toLowerCase(), lead.email].flatMap((one) => one || []);
  for (const row of await store.findAny('email_send', { contactEmail })) {
    const { id, entityId } = row as typeof row & { entityId?: string };
    if (entityId === lead.id) await store.patch('email_send', id, { contactId, entityType: 'contact', entityId: contactId } as object);
  }
}

async function movePhoto(app: App, lead: Lead, contactId: string): Promise<void> {
  const photo = firstText(lead, 'photo');
  if (photo && !app.store.get('contact_photo', contactId)) await app.api(savePhoto, { id: contactId, photo });
}

async function moveDocuments(app: App, lead: Lead, contactId: string): Promise<void> {
  for (const { id: docId } of await app.store.find('document', { entityType: 'lead', entityId: lead.id }))
    await app.api(refileDocument, { docId, entityType: 'contact', entityId: contactId });
}

/** Only contacts of a list are mailed. */
async function moveToLists({ store, use }: App, lead: Lead, contactId: string): Promise<void> {
  const types = use(lists)._listTypes().map(tableName);
  for (const other of store.getLinked(lead.id).filter((id) => types.some((type) => store.get(type, id)))) {
    await store.link(other, contactId);
    await store.unlink(other, lead.id);
  }
}

/** A rule may have opened a deal for them, which names neither person nor account yet. */
async function nameOnDeals({ store }: App, lead: Lead, contactId: string): Promise<void> {
  const record = store.get('contact', contactId);
  for (const other of record ? store.getLinked(lead.id) : []) {
    const deal = store.get('opportunity', other);
    if (!record || !deal || deal.contactId || deal.companyId) continue;
    await store.patch('opportunity', other, belongsTo({ type: 'contact', id: contactId, record }), bySystem);
    await store.link(record.companyId || contactId, other);
  }
}

/** May run any number of times: what has moved is the lead's no more. Each step fails on its own. */
export async function _leadCarryOver(app: App, lead: Lead, contactId: string): Promise<CarriedOver> {
  const moved = { movedNotes: 0, movedMail: 0 };
  if (!lead.id || !contactId) return moved;
  const attempt: Attempt = async (work) => {
    try {
      await work();
      return true;
    } catch (error) {
      app.log(`[leads] ${lead.id} was not carried over whole: ${reasonOf(error)}`);
      return false;
    }
  };
  await attempt(async () => (moved.movedNotes = await moveNotes(app, lead, contactId, attempt)));
  await attempt(async () => (moved.movedMail += await moveSentMail(app, lead, contactId, attempt)));
  await attempt(() => app.use(enrolment).settleMerged(contactId));
  for (const move of [moveTracking, moveProposals, moveDrafts]) await attempt(() => move(app, lead, contactId));
  await attempt(async () => (moved.movedMail += await moveReceivedMail(app, lead, contactId, attempt)));
  await attempt(() => app.use(leadActivities).carry(lead, contactId));
  for (const move of [movePhoto, moveDocuments, moveToLists, nameOnDeals]) await attempt(() => move(app, lead, contactId));
  for (const other of [lead.companyId, lead.eventId, lead.id]) if (other) await attempt(() => app.store.link(other, contactId));
  return moved;
}
