import type { App } from '#core/server/app.ts';
import type { Note } from '../shared/note.ts';
import { _parseFollowupOffsetDays } from '../shared/follow-up.ts';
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

/** A note that promises to follow up in some days becomes a task for that day, once however often it is saved. */
async function _deriveActivitiesFromNote(app: App, note: Note): Promise<void> {
  const { entityType = '', entityId = '', text = '', companyId, contactId, opportunityId } = note;
  const offset = note.system || note.imported ? null : _parseFollowupOffsetDays(text);
  const id = `Act-${note.id}`;
  if (offset === null || app.store.get('activity', id)) return;
  const due = new Date(Date.parse(note.date ?? '') || app.now());
  due.setDate(due.getDate() + offset);
  await app.use(notes).addActivityToEntity(entityType, entityId, {
    companyId,
    contactId,
    opportunityId,
    [idFields[entityType] ?? 'companyId']: entityId,
    id,
    activityType: 'follow_up',
    subject: 'Follow up',
    notes: text,
    status: 'open',
    dueDate: due.toLocaleDateString('sv'),
    source: 'note',
  });
}

/** People tagged in a note about a deal join the deal; a tag that goes takes nobody off it. */
async function _noteMentionsToOpp({ store, log }: App, note: Note): Promise<void> {
  const dealId = note.opportunityId || (note.entityType === 'opportunity' && note.entityId) || '';
  const deal = dealId ? store.get('opportunity', dealId) : null;
  if (!deal) return;
  const linked = new Set(store.getLinked(deal.id));
  const tagged = new Set((note.mentions ?? []).filter(({ id, type }) => id && (type ?? 'contact') === 'contact').map(({ id }) => id));
  const joined: string[] = [];
  for (const id of tagged) {
    const contact = linked.has(id) ? null : store.get('contact', id);
    if (!contact) continue;
    await store.link(deal.id, id);
    joined.push(contact.name || contact.email || id);
  }
  if (joined.length) log(`[note] ${note.id}: ${joined.length} tagged contact(s) joined deal ${deal.name || deal.title || deal.id} — ${joined.join(', ')}`);
}
