/** What was logged on a lead stays on the person when they become a contact. */
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { text } from '#book/records/shared/first-text.ts';

declare module '#book/notes/shared/activity.ts' {
  interface Activity {
    leadId?: string;
    /** The lead that it was carried over from. */
    convertedFromLead?: string;
  }
}

interface Conversion {
  contactId: string;
  companyId: string;
}

/** An activity as it reads after a lead's conversion; nothing when it isn't the lead's, or was carried over already. */
export function moved(activity: Activity, leadId: string, contactId: string, companyId = ''): Activity | undefined {
  const { contactIds } = activity;
  const isFiledOnLead = activity.entityType === 'lead' && activity.entityId === leadId;
  const isTheirs = isFiledOnLead || [activity.contactId, activity.leadId, ...(contactIds ?? [])].includes(leadId);
  if (!leadId || !contactId || !isTheirs || activity.convertedFromLead === leadId) return undefined;
  return {
    ...activity,
    convertedFromLead: leadId,
    ...((!activity.contactId || activity.contactId === leadId) && { contactId }),
    ...(contactIds && { contactIds: [...new Set(contactIds.map((id) => (id === leadId ? contactId : id)))] }),
    ...(isFiledOnLead && { entityType: 'contact', entityId: contactId }),
    ...(!activity.companyId && companyId && { companyId }),
  };
}

/** One walk over the activities, however many leads there are. */
async function carryAll(store: Store, conversions: ReadonlyMap<string, Conversion>): Promise<number> {
  const found: [activityId: string, leadId: string][] = [];
  const rows = await store.findLiteSoon('activity', ['contactId', 'contactIds', 'entityId', 'leadId', 'convertedFromLead']);
  await eachInSteps(rows, ({ id, contactId, contactIds, entityId, leadId, convertedFromLead }) => {
    const named = new Set([contactId, entityId, leadId, ...text(contactIds).split('"')].map(text));
    for (const one of named) if (conversions.has(one) && one !== convertedFromLead) found.push([id, one]);
  });
  let stored = 0;
  for (const [id, leadId] of found) {
    await pause();
    const [activity, { contactId, companyId }] = [store.get('activity', id), conversions.get(leadId)!];
    const after = activity && moved(activity, leadId, contactId, companyId);
    if (after && (await store.put('activity', after, { actor: 'system' }).catch(() => null))) stored += 1;
  }
  return stored;
}

/** Gives the number of activities that went to the contact. */
export async function carry(store: Store, { id, companyId = '' }: { id: string; companyId?: string }, contactId: string): Promise<number> {
  return id && contactId ? carryAll(store, new Map([[id, { contactId, companyId }]])) : 0;
}

/** The same for every lead that was converted before; it may run any number of times. */
export async function repair(store: Store): Promise<{ leads: number; moved: number }> {
  const conversions = new Map<string, Conversion>();
  await eachInSteps(
    await store.findLiteSoon('lead', ['converted', 'contactId', 'companyId']),
    ({ id, converted, contactId, companyId }) => {
      if (['1', 'true'].includes(text(converted)) && contactId)
        conversions.set(id, { contactId: text(contactId), companyId: text(companyId) });
    },
  );
  return { leads: conversions.size, moved: conversions.size && (await carryAll(store, conversions)) };
}
