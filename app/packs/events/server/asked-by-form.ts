/** What somebody wrote by a form of the website, for their lead's page and their contact's. */
import type { App } from '#core/server/app.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import type { RecordStep } from '#day/start/shared/records.ts';

const mostShown = 200;

/** The answers and the message in one line, without where it was sent from. */
function written({ notes = '', source = '' }: Lead): string {
  const [asked = ''] = notes.split(/^(?:———$|Sent from )/m);
  const lines = asked.split('\n').map((line) => line.trim());
  return lines.filter(Boolean).join(' · ').slice(0, mostShown) || source;
}

export async function askedByForm(type: Table, record: AnyRecord, { store }: App): Promise<RecordStep[]> {
  const leads = type === 'lead' ? [record as Lead] : type === 'contact' ? await store.find('lead', { contactId: record.id }) : [];
  return leads.flatMap((lead) =>
    // Whoever became a contact has it among their notes.
    lead.webLeadId && lead.registeredAt && !lead.converted
      ? { when: lead.registeredAt, kind: 'Website form', title: written(lead), ref: { type: 'lead', id: lead.id } }
      : [],
  );
}
