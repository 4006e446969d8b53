/** What a written record means for events: for the mails that wait, the page and the seats. */
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isErase } from '#team/privacy/shared/privacy.ts';
import { isCalledOff } from '../shared/event.ts';
import { followFacts } from './follow-facts.ts';
import { followAlone, followSeat, leaveSequences } from './guests.ts';
import { followMark } from './marking.ts';
import { _evRecordDeleted, followOnPage } from './publish.ts';
import { _evReanchor, followAddress, followState, writeAnew } from './queued-mails.ts';
import { _evRecById, _evTypeIsEventish } from './records.ts';
import { tombstoneOf } from './registration.ts';
import { movedEvent } from './upkeep.ts';

export async function followWrite(write: Write, app: App): Promise<void> {
  const { action, table, record, previous, actor } = write;
  if (action === 'delete') return followDeletion(app, write);
  if (previous) await followUpdate(app, table, previous, record);
  if (table !== 'lead') return;
  const [lead, before] = [record as Lead, previous as Lead | undefined];
  // What the page itself said is followed as it is taken in, and must not come back to it over what the guest says next.
  if (actor !== 'zone') followSeat(app, lead, before);
  if (before?.contactId && !lead.contactId) followAlone(app, lead, before);
  if (actor === 'sync') await followMark(app, lead, before);
}

async function followUpdate(app: App, table: string, before: AnyRecord, record: AnyRecord): Promise<void> {
  if (_evTypeIsEventish(app, table)) await followEvent(app, before, record);
  if (table === 'followup' && (before['body'] !== record['body'] || before['subject'] !== record['subject'])) {
    const event = _evRecById(app, firstText(record, 'eventId'));
    if (event) await writeAnew(app, event.rec, record.id);
  }
  if (table === 'contact' || table === 'lead') await followAddress(app, before, record);
}

async function followEvent(app: App, before: AnyRecord, event: AnyRecord): Promise<void> {
  const isMoved = movedEvent(before, event);
  const isSwitched = isCalledOff(before) !== isCalledOff(event);
  if (isMoved) await _evReanchor(app, event, before);
  if (isMoved || isSwitched || Boolean(before['unpublishedAt']) !== Boolean(event['unpublishedAt'])) await followState(app, event);
  if (isSwitched) await followOnPage(app, event);
  // What waits has its new time by now, and is written anew.
  await followFacts(app, before, event);
}

async function followDeletion(app: App, { table, record, into, reason }: Write): Promise<void> {
  // One that moved to another table is still on file; of two that were merged, the one that stays has the page and the guests.
  if (_evTypeIsEventish(app, table) && !into && !_evRecById(app, record.id)) await _evRecordDeleted(app, record);
  if (table !== 'lead') return;
  const lead = record as Lead;
  // First of all, or a pull that runs meanwhile brings the guest back.
  for (const id of [lead.eventRegId, lead.webLeadId])
    // An erased person's address stays nowhere.
    if (id) await app.store.put('lead_tombstone', tombstoneOf(app, id, isErase(reason) ? '' : (lead.email ?? '')), { actor: 'system' });
  if (!into) await leaveEvent(app, lead);
}

/** A registration that is deleted is none any more; who became a contact first still comes. */
async function leaveEvent(app: App, lead: Lead): Promise<void> {
  const { eventId = '', converted, contactId = '' } = lead;
  const event = _evRecById(app, eventId);
  if (!event) return;
  if (!converted) await leaveSequences(app, lead, event.rec);
  // Without it, their link to the event would make the guest one of its hosts.
  else if (!event.rec.teamRoles?.[contactId]) await app.store.unlink(eventId, contactId);
}
