import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Incoming, Write } from '#core/server/store.ts';
import { hasOptedOut, isSet } from '#book/contacts/shared/contact-status.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { leadNews } from '../shared/news.ts';
import { answerScoring } from './answer-scoring.ts';
import { arrivals, noteArrival } from './arrivals.ts';
import { answerConvert, convertedStatus, makeLeadConversion } from './convert.ts';
import { leadActivities, leadConversion, leadScores } from './door.ts';
import { carry, repair } from './lead-activities.ts';
import { keepScored, makeLeadScores } from './scores.ts';

/** Once the contact that a lead became is deleted, the lead is one to work on again, and written to by itself: a guest keeps their event's mail. A no to mail stays. */
async function leaveContact({ store }: App, { action, table, record, reason, into }: Write): Promise<void> {
  if (action !== 'delete' || table !== 'contact' || into || reason === 'converted') return;
  const open = { contactId: undefined, converted: undefined, convertedAt: undefined, ...(hasOptedOut(record) && { unsubscribed: true }) };
  for (const { id, status } of await store.find('lead', { contactId: record.id })) {
    const own = { ...open, ...(status === convertedStatus && { status: undefined }) };
    await store.patch('lead', id, own, { actor: 'system', reason: 'contact deleted' });
  }
}

const flags = ['converted', 'attended', 'noShow', 'walkIn'] as const;

/** The app asks whether such a field holds anything: the "No" of another CRM or of a list would take each lead for a contact. */
function readFlags({ table, record }: Incoming): void {
  for (const flag of table === 'lead' ? flags : []) {
    if (typeof record[flag] !== 'string') continue;
    if (isSet(record[flag])) record[flag] = true;
    else delete record[flag];
  }
}

/** Leads that came in before that was read. */
export async function openAgain({ store }: App): Promise<void> {
  const closed: string[] = [];
  await eachInSteps(await store.findLiteSoon('lead', ['converted']), ({ id, converted }) => {
    if (converted && !isSet(converted)) closed.push(id);
  });
  for (const id of closed) await store.patch('lead', id, { converted: undefined }, { actor: 'system', reason: 'not converted' });
}

/** Leads that came in before each had a whole name. */
export async function nameWhole({ store }: App): Promise<void> {
  const nameless: { id: string; name: string }[] = [];
  await eachInSteps(await store.findLiteSoon('lead', ['name', 'firstName', 'lastName']), (lead) => {
    const name = personName(lead);
    if (name && !lead.name) nameless.push({ id: lead.id, name });
  });
  for (const { id, name } of nameless) await store.patch('lead', id, { name }, { actor: 'system', reason: 'whole name' });
}

export const leads: ServerFeature = {
  services: [
    provide(leadActivities, ({ store }) => ({ carry: (lead, contactId) => carry(store, lead, contactId) })),
    provide(arrivals, () => []),
    provide(leadScores, makeLeadScores),
    provide(leadConversion, makeLeadConversion),
  ],
  routes: [
    answer(leadNews, { since: z.string() }, ({ since }, app) => {
      const all = app.use(arrivals);
      return { ok: true, latest: all.at(-1)?.at ?? '', items: all.filter(({ at }) => at > since) };
    }),
    ...answerScoring,
    answerConvert,
  ],
  tables: { indexed: { lead: ['contactId'] } },
  beforeWrite: readFlags,
  onWrite(write, app) {
    noteArrival(app.use(arrivals), write);
    return leaveContact(app, write);
  },
  start(app) {
    keepScored(app);
    app.after('the activities of converted leads', 40_000, () => repair(app.store));
    app.after('leads that were never converted', 45_000, () => openAgain(app));
    app.after('the whole names of leads', 50_000, () => nameWhole(app));
  },
};
