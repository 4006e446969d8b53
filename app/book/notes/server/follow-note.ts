import type { App } from '#core/server/app.ts';
import { instantOf } from '#book/records/shared/calendar-day.ts';
import { followUpDay } from '../shared/follow-up.ts';
import { mentionsOf, taggedPeople, type Note } from '../shared/note.ts';
import { promisedActivityId } from '../shared/promise.ts';
import { _notesLooksLikeTranscript } from '../shared/speech.ts';
import { notes } from './door.ts';

const idFields: { [entityType: string]: 'companyId' | 'contactId' | 'opportunityId' } = {
  company: 'companyId',
  contact: 'contactId',
  opportunity: 'opportunityId',
};

export async function followNote(app: App, note: Note): Promise<void> {
  for (const step of [_deriveActivitiesFromNote, _noteMentionsToOpp]) {
    await step(app, note).catch((error: Error) => app.log(`[note] ${note.id}: ${error.message}`));
  }
}

/** A note that promises to follow up by some day becomes a task for that day, once however often it is saved. */
async function _deriveActivitiesFromNote(app: App, note: Note): Promise<void> {
  const { entityType = '', entityId = '', text = '', companyId, contactId, opportunityId } = note;
  const id = promisedActivityId(note);
  // In a conversation people say such things of anybody; what was agreed on is told by its evaluation.
  const isTalk = note.isTranscript || _notesLooksLikeTranscript(text);
  const dueDate = isTalk || note.system || note.imported ? null : followUpDay(text, new Date(instantOf(note.date ?? '') || app.now()));
  if (!dueDate || app.store.get('activity', id)) return;
  const contactIds = taggedPeople(note);
  const who = mentionsOf(note).filter(({ id = '' }) => contactIds.includes(id));
  await app.use(notes).addActivityToEntity(entityType, entityId, {
    companyId,
    contactId,
    opportunityId,
    ...(contactIds.length && { contactIds }),
    [idFields[entityType] ?? 'companyId']: entityId,
    id,
    activityType: 'follow_up',
    subject: who.length === 1 && who[0]?.label ? `Follow up with ${who[0].label}` : 'Follow up',
    notes: text,
    status: 'open',
    dueDate,
    source: 'note',
  });
}

/** People tagged in a note about a deal join the deal; a tag that goes takes nobody off it. */
export async function _noteMentionsToOpp({ store, log }: App, note: Note): Promise<{ id: string; name: string }[]> {
  const dealId = note.opportunityId || (note.entityType === 'opportunity' && note.entityId) || '';
  const deal = dealId ? store.get('opportunity', dealId) : null;
  if (!deal) return [];
  const linked = new Set(store.getLinked(deal.id));
  const joined: { id: string; name: string }[] = [];
  for (const id of taggedPeople(note)) {
    const contact = linked.has(id) ? null : store.get('contact', id);
    if (!contact) continue;
    await store.link(deal.id, id);
    joined.push({ id, name: contact.name || contact.email || id });
  }
  const names = joined.map(({ name }) => name).join(', ');
  if (joined.length)
    log(`[note] ${note.id}: ${joined.length} tagged contact(s) joined deal ${deal.name || deal.title || deal.id} — ${names}`);
  return joined;
}
