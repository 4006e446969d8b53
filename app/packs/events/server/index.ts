import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { linkableSearch } from '../shared/linkable-search.ts';
import { dayEntries } from './day-entries.ts';
import { answerPages } from './answer-pages.ts';
import { eventRecords, registrations } from './door.ts';
import { eventFollowup } from './event-followup.ts';
import { answerInvites } from './invites.ts';
import { _evRecordDeleted, deleting, takingDown } from './publish.ts';
import { _eventRegsSweep, makeRegistrations } from './pull.ts';
import { _eventsUnifyMigrate, _evRecById, _evRecByTokenGlobal, _evTypeIsEventish, eventTypes } from './records.ts';

/** The leads of web forms are pulled as often. */
export const sweepMs: number = 5 * 60_000;
const kinds = ['contact', 'partner'].map(tableName);

export const events: ServerFeature = {
  dayEntries,
  agentJobs: [eventFollowup],
  tables: { indexed: { lead: ['eventId', 'eventRegId'] }, quiet: ['lead_tombstone'] },
  services: [
    provide(eventRecords, (app) => ({
      types: () => eventTypes(app),
      byId: (id) => _evRecById(app, id),
      byToken: (token) => _evRecByTokenGlobal(app, token),
    })),
    provide(registrations, makeRegistrations),
  ],
  retried: [takingDown, deleting],
  routes: [
    ...answerPages,
    ...answerInvites,
    answer(linkableSearch, { q: z.string() }, async ({ q }, app) => {
      const answers = await Promise.all(kinds.map((type) => app.api(recordSearch, { q, type })));
      const found = answers.flatMap((one) => (one.ok ? one.results : []));
      return { ok: true, results: found.map(({ entityType, id, name, sub, email = '' }) => ({ kind: entityType, id, name, sub, email })) };
    }),
  ],
  async onWrite({ action, table, record }, app) {
    if (action !== 'delete') return;
    if (_evTypeIsEventish(app, table)) await _evRecordDeleted(app, tableName(table), record);
    const { eventRegId: id, email = '' } = record as Lead;
    if (table === 'lead' && id) await app.store.put('lead_tombstone', { id, email }, { actor: 'system' });
  },
  start(app) {
    app.after('saved events that move to the events', 0, () => _eventsUnifyMigrate(app));
    app.every('registrations for events', sweepMs, () => _eventRegsSweep(app));
  },
};
