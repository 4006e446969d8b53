// Mail that waits ends with its computer, for nobody may get it twice. Who carries on there learns who was to be written to.
import { counted } from '#core/shared/counted.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { App } from '#core/server/app.ts';
import { tableName } from '#core/shared/records.ts';
import { localDay, localDayOf } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { packed, unpacked, type HandOver } from '#team/policy/server/door.ts';
import { recordSync } from '#team/sync/server/door.ts';
import { activeStatuses, hasStatus } from '../shared/scheduled-email.ts';

/** Those whose next mail was due first; a list that nobody reads to its end helps nobody. */
const mostListed = 200;
const fields = ['status', 'contactId', 'dueAt', 'sequenceName', 'followupName', 'subjectOverride', 'inlineSubject'] as const;

interface Ended {
  contactId: string;
  name: string;
  /** The sequence, or else the mail. */
  what: string;
  /** The day on which the next one was due. */
  day: string;
}
interface EndedMail {
  by: string;
  people: Ended[];
}

/** Who waits for mail from here, once for each sequence. Whoever is kept to oneself is not told of. */
async function waitingPeople(app: App): Promise<Ended[]> {
  const { store, use } = app;
  const sync = use(recordSync);
  const sides = await sync.sideMap();
  const rows = (await store.findLiteSoon('scheduled_email', fields)).filter((row) =>
    hasStatus({ status: String(row.status) }, activeStatuses),
  );
  const found = new Map<string, Ended>();
  await eachInSteps(
    rows.toSorted((a, b) => String(a.dueAt).localeCompare(String(b.dueAt))),
    (row) => {
      const what = String(row.sequenceName || row.followupName || row.subjectOverride || row.inlineSubject || '');
      const contact = store.get(tableName('contact'), String(row.contactId));
      const key = `${row.contactId} ${what}`;
      if (!contact || found.has(key) || found.size === mostListed) return;
      if (!sync.sideOk('contact', contact, sides) || !sync.audOf('contact', contact)) return;
      found.set(key, { contactId: contact.id, name: personName(contact), what, day: localDayOf(String(row.dueAt ?? '')) });
    },
  );
  return [...found.values()];
}

export const endedMail: HandOver = {
  kind: 'waiting-mail',
  async keep(app) {
    const people = await waitingPeople(app);
    const { userName = '', userEmail = '' } = app.loadConfig();
    return people.length ? [await packed({ by: userName || userEmail, people } satisfies EndedMail)] : [];
  },
  async take({ store, now }, kept, { from }) {
    const id = `Act-mail-of-${from}`;
    if (store.get('activity', id)) return 'have';
    const { by, people: all } = await unpacked<EndedMail>(kept);
    // A backup that was put back here may have brought their mail along.
    const goOn = new Set((await store.findAny('scheduled_email', { status: activeStatuses })).map(({ contactId }) => contactId));
    // Not everybody whom the lost computer had on file is for this user to see.
    const people = all.filter(({ contactId }) => store.get('contact', contactId) && !goOn.has(contactId));
    if (!people.length) return 'have';
    const lines = people.map(
      ({ name, what, day }) => `${[name, what].filter(Boolean).join(': ')}${day && `, due ${nearDay(day, new Date(now()))}`}`,
    );
    const contactIds = [...new Set(people.map(({ contactId }) => contactId))];
    const task = {
      id,
      activityType: 'task',
      status: 'open',
      subject: `Go on with ${counted(contactIds.length, 'person', 'people')} whose scheduled mail ended with ${by}’s lost computer`,
      notes: ['Nothing more goes out to them by itself:', ...lines].join('\n'),
      dueDate: localDay(new Date(now())),
      contactIds,
      // It stands on the pages of several customers, and names them all.
      internal: true,
    };
    await store.put('activity', task, { actor: 'system' });
    return 'took';
  },
};
