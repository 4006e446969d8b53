import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import type { Store } from '#core/server/store.ts';
import type { AuditRow } from '#core/shared/audit.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { type Note, textOf } from '#book/notes/shared/note.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import { wall } from '#mail/filing/server/door.ts';
import { accountOf, type Opportunity } from '../shared/opportunity.ts';
import { lastWork, type StallingDeal, stallOf, type StallSignals, SYS_NOTE, timeOf, WORK_FIELDS } from '../shared/stall.ts';
import type { Deals } from './door.ts';
import { type LightDeal, lightDeals } from './light-deals.ts';
import { toldOf } from './rating/on-file.ts';

type Changes = Map<string, Pick<StallSignals, 'changeAt' | 'pushedAt'>>;
const rowsAtOnce = 400;

/** When each deal was last worked on and pushed out. The audit log only grows, so each of its rows is read once. */
function makeChangeReader(store: Store): () => Promise<Changes> {
  const changes: Changes = new Map();
  let readTo = 0;

  function note({ entityType, entityId, action, t, changes: fields }: AuditRow): void {
    const worked = entityType === 'opportunity' && action === 'update' ? fields.filter(({ k }) => WORK_FIELDS.includes(k)) : [];
    if (!worked.length) return;
    const isPushed = worked.some(({ k, from, to }) => k === 'closeDate' && timeOf(from) > 0 && timeOf(to) > timeOf(from));
    changes.set(entityId, { ...changes.get(entityId), changeAt: timeOf(t), ...(isPushed && { pushedAt: timeOf(t) }) });
  }

  return async () => {
    const last = store.rawAll<{ last: number | null }>('SELECT max(rowid) AS last FROM audit_log')[0]?.last ?? 0;
    // A log that was emptied numbers its rows from the start again.
    if (last < readTo) readTo = 0;
    while (readTo < last) {
      const upTo = Math.min(last, readTo + rowsAtOnce);
      const sql = 'SELECT data FROM audit_log WHERE rowid > ? AND rowid <= ? AND instr(data, ?) AND json_valid(data) ORDER BY rowid';
      for (const { data } of store.rawAll<{ data: string }>(sql, [readTo, upTo, '"entityType":"opportunity"'])) note(JSON.parse(data));
      readTo = upTo;
      await pause();
    }
    return changes;
  };
}

/** What the app or an AI noted by itself, such as a status: nobody works a deal by that. */
const isNotedByApp = ({ system, promptName, kind }: Partial<Note>): boolean => Boolean(system || promptName) || kind === 'status';

/** When the latest note in somebody's own words was written on each of these deals and accounts. */
async function lastNotes(store: Store, wanted: ReadonlySet<unknown>, now: number): Promise<Map<unknown, number>> {
  const fields = ['entityType', 'entityId', 'companyId', 'opportunityId', 'date', 'createdAt', 'system', 'promptName', 'kind'] as const;
  const last = new Map<unknown, number>();
  // From the end: the newest notes mostly stand there, and the text of older ones need not be read then.
  await eachInSteps((await store.findLiteSoon('note', fields)).toReversed(), (row) => {
    const about = toldOf(row as Partial<Note>).filter((id) => wanted.has(id));
    if (!about.length || isNotedByApp(row as Partial<Note>)) return;
    const at = Math.min(now, timeOf(row.date) || timeOf(row.createdAt));
    const newerFor = about.filter((id) => at > (last.get(id) ?? 0));
    const note = newerFor.length ? store.get('note', row.id) : null;
    if (note && !SYS_NOTE.test(textOf(note).trim())) for (const id of newerFor) last.set(id, at);
  });
  return last;
}

const activityFields = ['activityType', 'status', 'completedAt', 'meetingStart', 'date', 'createdAt'] as const;

/** When an activity took place; 0 for one that is only planned, was called off, or is the app's own. */
export function happenedAt(activity: Pick<Activity, (typeof activityFields)[number]>, now: number): number {
  const { activityType, completedAt, meetingStart, date, createdAt } = activity;
  const status = activity.status ?? '';
  if (activityType === 'system' || /^cancel/i.test(status)) return 0;
  const isDone = Boolean(completedAt) || /^(done|completed|closed)$/i.test(status);
  // A task with an hour is done when somebody says so.
  const at =
    (isMeeting(activity) && timeOf(meetingStart)) || (isDone || !status ? timeOf(completedAt) || timeOf(date) || timeOf(createdAt) : 0);
  return at <= now ? at : 0;
}

async function lastActivities(store: Store, wanted: ReadonlySet<unknown>, now: number): Promise<Map<unknown, number>> {
  const last = new Map<unknown, number>();
  const rows = await store.findLiteSoon('activity', ['entityType', 'entityId', 'companyId', 'opportunityId', 'oppId', ...activityFields]);
  await eachInSteps(rows, (row) => {
    const about = toldOf(row as Partial<Activity>).filter((id) => wanted.has(id));
    for (const id of about) last.set(id, Math.max(last.get(id) ?? 0, happenedAt(row as Activity, now)));
  });
  return last;
}

/** Stalls are told in days: so long, one may go unnoticed. */
const exactMs = 10 * 60_000;

/** Finds the deals that have gone quiet, with one pass each over the audit log, the notes and the activities. */
export function makeStalling(app: App): Pick<Deals, 'stalling' | 'lastWorkOn' | 'changedAt'> {
  const { store, use, now: clock } = app;
  const readChanges = makeChangeReader(store);
  async function lastWorkOn(deals: readonly Opportunity[]): Promise<Map<string, number>> {
    const now = clock();
    const about = [...new Set(deals.flatMap((deal) => [deal.id, accountOf(deal)]))].filter(Boolean);
    const [changes, notes, activities] = await Promise.all([
      readChanges(),
      store.findAny('note', { entityId: about, companyId: about, opportunityId: about }),
      store.findAny('activity', { entityId: about, companyId: about, opportunityId: about, oppId: about }),
    ]);
    const [noteAt, actAt] = [new Map<string, number>(), new Map<string, number>()];
    const keep = (times: typeof noteAt, at: number, ids: readonly (string | undefined)[]): void => {
      for (const id of ids) if (id) times.set(id, Math.max(times.get(id) ?? 0, at));
    };
    for (const note of notes) {
      if (isNotedByApp(note) || SYS_NOTE.test(textOf(note).trim())) continue;
      keep(noteAt, Math.min(now, timeOf(note.date) || timeOf(note.createdAt)), toldOf(note));
    }
    for (const activity of activities) keep(actAt, happenedAt(activity, now), toldOf(activity));
    const latest = (times: typeof noteAt, deal: Opportunity): number => Math.max(times.get(deal.id) ?? 0, times.get(accountOf(deal)) ?? 0);
    return new Map(
      deals.map((deal) => [deal.id, lastWork(deal, { ...changes.get(deal.id), noteAt: latest(noteAt, deal), actAt: latest(actAt, deal) })]),
    );
  }
  async function changedAt({ id, createdAt = '' }: Opportunity): Promise<string> {
    const { changeAt } = (await readChanges()).get(id) ?? {};
    return changeAt ? new Date(changeAt).toISOString() : createdAt;
  }
  async function findStalling(): Promise<StallingDeal[]> {
    const now = clock();
    const changes = await readChanges();
    // A note or an activity can only end a stall.
    const quiet: LightDeal[] = [];
    const wanted = new Set<unknown>();
    await eachInSteps(await use(wall)._wallFilter('opportunity', await lightDeals(store)), (deal) => {
      if (!stallOf(deal, changes.get(deal.id), now).stalling) return;
      quiet.push(deal);
      wanted.add(deal.id);
      if (accountOf(deal)) wanted.add(accountOf(deal));
    });
    if (!quiet.length) return [];
    const [notes, activities] = await Promise.all([lastNotes(store, wanted, now), lastActivities(store, wanted, now)]);
    const found: StallingDeal[] = [];
    await eachInSteps(quiet, (deal) => {
      const latest = (times: Map<unknown, number>): number => Math.max(times.get(deal.id) ?? 0, times.get(accountOf(deal)) ?? 0);
      const verdict = stallOf(deal, { ...changes.get(deal.id), noteAt: latest(notes), actAt: latest(activities) }, now);
      const buyer = { company: deal.company || deal.partnerName || '', companyId: accountOf(deal) };
      if (verdict.stalling) found.push({ ...deal, ...buyer, ...verdict });
    });
    return found.toSorted((a, b) => (b.days ?? 0) - (a.days ?? 0));
  }
  const version = (): string =>
    [Math.floor(clock() / exactMs), use(wall).version(), ...(['opportunity', 'note', 'activity'] as const).map(store.tableVersion)].join(
      '.',
    );
  return { stalling: keptBy(app, 'stalling deals', version, findStalling), lastWorkOn, changedAt };
}
