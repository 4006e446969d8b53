// The user's own calls and meetings: recorded, noted, or logged as done.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { callStart, type Transcript } from '#book/memory/shared/transcript.ts';
import { activityTime, isAmongUs, recapOf, type Activity } from '#book/notes/shared/activity.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { noteParts, oneMeeting, team, typeOf, type CallSource } from '../../shared/calls.ts';
import type { Window } from '../../shared/windows.ts';
import { peopleOf, type Rep } from '../roster.ts';
import { accountsOf, _tsCallCompanyRef, type Accounts } from './accounts.ts';
import { _tsIsCallActivity, isMeetingActivity, whenDone } from './activities.ts';
import { feedOf } from './feed.ts';
import { ms, text, within } from './values.ts';

/** A call without whose it was, which is the user's. */
type OwnCall = Omit<CallSource, 'rep' | 'installId'>;
/** Tells the account that the record of a call is filed under. */
type FiledUnder = (record: { companyId?: unknown; company?: unknown; contactId?: unknown }) => Pick<CallSource, 'companyId' | 'company'>;

function filedUnder({ store }: App, accounts: Accounts): FiledUnder {
  const contactCompany = (id: unknown): string => {
    const [contact] = id ? store.findLiteIds('contact', ['companyId', 'partnerId'], [text(id)]) : [];
    return text(contact?.companyId) || text(contact?.partnerId);
  };
  return (record) => {
    const { id, name } = _tsCallCompanyRef(accounts, record, () => contactCompany(record.contactId));
    return { companyId: id, company: name };
  };
}

async function loggedCalls({ store }: App, window: Window, filed: FiledUnder, { isTold }: Accounts): Promise<OwnCall[]> {
  const held: string[] = [];
  await eachInSteps(await store.findLiteSoon('activity', [...whenDone, 'activityType', 'type', 'internal']), (row) => {
    const activity = row as unknown as Activity;
    const isHeld = _tsIsCallActivity(activity) || isMeetingActivity(activity);
    if (isHeld && !row.syncedFromInstall && within(window, activityTime(activity))) held.push(row.id);
  });
  const calls: OwnCall[] = [];
  await eachInSteps(held, (id) => {
    const activity = store.get('activity', id);
    if (!activity || !isTold(activity)) return;
    const { subject, title, meetingDurationMin = 0, transcriptId } = activity;
    const type = isMeetingActivity(activity) ? 'meeting' : 'call';
    calls.push({
      ...filed(activity),
      at: activityTime(activity),
      title: subject || title || (type === 'meeting' ? 'Meeting' : 'Call'),
      type,
      summary: recapOf(activity),
      durationMs: meetingDurationMin * 60_000,
      ...(transcriptId && { transcriptId }),
      logged: true,
    });
  });
  return calls;
}

/** False of a meeting of the user's own side, and of one that did not take place, whatever was written or recorded of it. */
const isHeldWithThem = (meeting: Activity | null): boolean => !meeting || (!isAmongUs(meeting) && meeting.status !== 'cancelled');

async function recordedCalls({ store }: App, window: Window, filed: FiledUnder, { isTold }: Accounts): Promise<OwnCall[]> {
  const ids: string[] = [];
  await eachInSteps(await store.findLiteSoon('transcript', ['endedAt', 'createdAt', 'durationMs', 'syncedFromInstall']), (row) => {
    if (!row.syncedFromInstall && within(window, callStart(row as Partial<Transcript>))) ids.push(row.id);
  });
  // What the customer owes and which price is open stand on a call's note alone, once that was evaluated.
  const evaluated = Map.groupBy(ids.length ? await store.findAny('note', { transcriptId: ids }) : [], ({ transcriptId }) => transcriptId);
  const calls: OwnCall[] = [];
  await eachInSteps(ids, (id) => {
    const call = store.get('transcript', id);
    const meeting = call?.activityId ? store.get('activity', call.activityId) : null;
    if (!call || !isTold(call) || !isHeldWithThem(meeting) || (meeting && !isTold(meeting))) return;
    const at = callStart(call);
    const { title = 'Call', next_steps: steps = [], objections, durationMs = 0, id: transcriptId } = call;
    const noted = noteParts((evaluated.get(transcriptId) ?? []).filter(isTold));
    const [summary, nextSteps] = [call.summary || noted.summary, steps.length ? steps : noted.nextSteps];
    calls.push({ ...filed(call), ...noted, at, title, type: typeOf(title), summary, nextSteps, objections, durationMs, transcriptId });
  });
  return calls;
}

/** A note may be written down a day after its meeting. */
const latestNote = 36 * 3_600_000;

/** The notes of one call, which bear the same minute, tell of it together. Those of a meeting on the books are of its time. */
async function notedCalls({ store }: App, window: Window, filed: FiledUnder, { isTold }: Accounts): Promise<OwnCall[]> {
  const ids: string[] = [];
  const written = { ...window, until: window.until + latestNote };
  await eachInSteps(await store.findLiteSoon('note', ['noteType', 'date', 'createdAt', 'syncedFromInstall', 'transcriptId']), (row) => {
    const isCall = /^(?:meeting|call)$/i.test(text(row.noteType));
    if (isCall && !row.transcriptId && !row.syncedFromInstall && within(written, ms(row.date || row.createdAt))) ids.push(row.id);
  });
  const ofOneCall = Map.groupBy(
    store.findLeanIds('note', ids).filter(isTold),
    (note) => `${note.companyId || note.entityId}\n${text(note.date || note.createdAt).slice(0, 16)}`,
  );
  return [...ofOneCall.values()].flatMap((notes): OwnCall[] => {
    const [first] = notes as [Note, ...Note[]];
    const meeting = store.get('activity', first.activityId ?? '');
    const at = meeting ? activityTime(meeting) : ms(first.date || first.createdAt);
    const parts = noteParts(notes.map((note) => ({ ...note, text: textOf(note) })));
    if (!parts.summary || !within(window, at) || !isHeldWithThem(meeting) || (meeting && !isTold(meeting))) return [];
    const type = first.noteType?.toLowerCase();
    const title = first.title || meeting?.subject || (type === 'call' ? 'Call' : 'Meeting');
    return [{ ...filed(first), ...parts, at, title, type, fromNote: true }];
  });
}

export async function ownCalls(app: App, window: Window, me: Rep, accounts: Accounts): Promise<CallSource[]> {
  const own = { rep: me.name, installId: me.installId, repEmail: me.email, mine: true };
  const filed = filedUnder(app, accounts);
  const calls = [
    ...(await loggedCalls(app, window, filed, accounts)),
    ...(await recordedCalls(app, window, filed, accounts)),
    ...(await notedCalls(app, window, filed, accounts)),
  ];
  return oneMeeting(
    calls.filter(({ companyId }) => accounts.isWork(companyId) && accounts.isTold({ companyId })).map((call) => ({ ...own, ...call })),
  );
}

/** How many calls the user has made since a time. */
export async function callsSince(app: App, since: number): Promise<number> {
  const [people, accounts] = [await peopleOf(app, true), await accountsOf(app)];
  const me = people.ofMe();
  if (!me) return 0;
  const window = { since, until: app.now(), label: '' };
  const elsewhere = (await feedOf(app, window)).filter((entry) => people.ofEntry(entry));
  const calls = team(await ownCalls(app, window, me, accounts), elsewhere, { meInstallId: me.installId, nameOf: () => me.name });
  return calls.filter(({ type }) => type === 'call').length;
}
