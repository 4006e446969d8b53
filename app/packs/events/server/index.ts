import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { linkableSearch } from '../shared/linkable-search.ts';
import { dayEntries } from './day-entries.ts';
import { eventFollowup } from './event-followup.ts';
import { answerInvites } from './invites.ts';

const kinds = ['contact', 'partner'].map(tableName);

export const events: ServerFeature = {
  dayEntries,
  agentJobs: [eventFollowup],
  tables: { indexed: { lead: ['eventId'] } },
  routes: [
    ...answerInvites,
    answer(linkableSearch, { q: z.string() }, async ({ q }, app) => {
      const answers = await Promise.all(kinds.map((type) => app.api(recordSearch, { q, type })));
      const found = answers.flatMap((one) => (one.ok ? one.results : []));
      return { ok: true, results: found.map(({ entityType, id, name, sub, email = '' }) => ({ kind: entityType, id, name, sub, email })) };
    }),
  ],
};
