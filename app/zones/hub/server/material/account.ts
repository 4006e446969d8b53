// An account's mail, calls and submissions, as zones show them.
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { isTableName } from '#core/shared/records.ts';
import { people } from '#book/contacts/server/door.ts';
import type { Transcript } from '#book/memory/shared/transcript.ts';
import { activitiesWith, notes, notesOn } from '#book/notes/server/door.ts';
import { toldInNotes, wasMoved, type Activity } from '#book/notes/shared/activity.ts';
import { labelledSummary } from '#book/notes/shared/evaluation.ts';
import { isKeptToTeam, textOf, type Note } from '#book/notes/shared/note.ts';
import { noteBehind } from '#book/notes/shared/promise.ts';
import { isInternalMeeting } from '#book/notes/shared/scope.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import { _mailGroupThreads } from '#mail/inbox/shared/turns/threads.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _cAddrs } from '#mail/mailbox/shared/inbox-lists.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { _emailThreadSegments } from '#mail/mailbox/shared/reading/segments.ts';
import { mailTexts, recordMail, type HistoryMail } from '#mail/mailbox/shared/record-mail.ts';
import type { Act } from '../../shared/acts.ts';
import type { Block } from '../../shared/blocks.ts';
import { asked } from '../../shared/form-answers.ts';
import {
  _fold,
  _stripCommonSig,
  submissionEvents,
  threadKey,
  timelineOf,
  type AccountCall,
  type AccountThread,
  type Submission,
} from '../../shared/material.ts';
import type { TimelineEvent } from '../../shared/payload.ts';
import { authorOf } from '../../shared/threads.ts';
import { isLive, type Refreshed } from '../../shared/zone.ts';
import { publishing, zoneMaterial, type Arrival, type ZoneMaterial } from '../door.ts';
import { takeNumbers } from './quote-numbers.ts';

const mostThreads = 40;
const messagesAtOnce = 100;
const mostSubmissions = 200;
const blankCall = { txId: '', summary: '', text: '', transcript: '', full: '', meeting: false, ai: false };
/** Their pages are built from records of their own. */
const withoutTimeline = new Set(['buyer_zone', 'seller_zone', 'work_zone', 'booking']);
const isMeeting = (type: string): boolean => /meeting|demo|onsite/i.test(type);

/** Whether a mail has somebody of the record on it, only the user's own side, or others besides: all may be filed with it. */
async function makeSideOf(app: App, type: string, id: string): Promise<(mail: HistoryMail) => 'theirs' | 'ours' | 'others'> {
  const own = _ownMailIdentity(app.loadConfig());
  const record = (isTableName(type) && app.store.get(type, id)) || { id };
  const known = new Set((await app.use(people).around(type, { ...record })).flatMap(_cAddrs));
  const domains = [ownDomain(firstText(record, 'companyUrl')), ...[...known].map(_domainFromEmail)];
  const sites = new Set(domains.filter((domain) => domain && !isFreeMail(domain)));
  const isOurs = (address: string): boolean => own.emails.includes(address) || own.domains.includes(_domainFromEmail(address));
  return ({ from, to, cc, contactEmail }) => {
    const addresses = [from, to, cc, contactEmail].flatMap(_emailHeaderAddrs).map(({ email }) => email);
    const outside = addresses.filter((address) => !isOurs(address));
    if (outside.some((address) => known.has(address) || sites.has(_domainFromEmail(address)))) return 'theirs';
    return addresses.length && !outside.length ? 'ours' : 'others';
  };
}

const submissionsOf = (record: object | null): Submission[] => [(record as { roomIntake?: Submission[] } | null)?.roomIntake ?? []].flat();

function callOfTranscript(transcript: Transcript): AccountCall {
  const { id, title, createdAt = '', text = '', signals: highlights, next_steps: nextSteps } = transcript;
  const summary = labelledSummary(transcript.summary, { highlights, nextSteps });
  return { ...blankCall, id, txId: id, subject: title ?? '', at: createdAt, summary, ai: summary !== '', transcript: text, rank: 3 };
}

/** What is kept to the team never reaches a customer's page. */
function callOfNote(note: Note): AccountCall | [] {
  const type = [note.kind, note.noteType, note.channel].join(' ');
  const isCall = note.isTranscript || note.aiEvaluation || isMeeting(type) || /call|transcript/i.test(type);
  if (!isCall || isKeptToTeam(note)) return [];
  const [full, meeting] = [textOf(note), isMeeting(type)];
  const { aiEvaluation, aiHighlights: highlights, aiObjections: objections, aiNextSteps: nextSteps } = note;
  const summary = labelledSummary(aiEvaluation, { highlights, objections, nextSteps });
  return {
    id: note.id,
    subject: note.title ?? '',
    meetingId: note.activityId ?? '',
    at: firstText(note, 'meetingDate', 'date', 'createdAt'),
    txId: firstText(note, 'transcriptId'),
    summary,
    ai: summary !== '',
    text: note.isTranscript ? '' : full,
    transcript: note.isTranscript ? full : '',
    full,
    meeting,
    rank: 2,
  };
}

/** What a note tells of stands in the note, where it is kept to the team or not. */
function callOfActivity(activity: Activity, now: number): AccountCall | [] {
  if (noteBehind(activity)) return [];
  const { id, activityType = '', status = '', subject = '', transcriptId = '', meetingStart = '', allDay } = activity;
  const { dateKey, endKey } = daysOf(activity);
  const meeting = isMeeting(activityType);
  // One for whole days is held once they are over.
  const from = Date.parse(allDay && dateKey ? `${endKey || dateKey}T24:00` : meetingStart);
  const wasHeld = /done|complete|closed/i.test(status) || (status !== 'cancelled' && !wasMoved(activity) && from < now);
  if (!wasHeld || !(meeting || /call/i.test(activityType))) return [];
  const at = (allDay && dateKey) || firstText(activity, 'meetingStart', 'date', 'completedAt', 'createdAt');
  return { ...blankCall, id, meetingId: id, subject, at, txId: transcriptId, text: toldInNotes(activity), meeting, rank: 1 };
}

/** Without a title, or with the one that the app gives. */
const isUnnamed = ({ subject }: AccountCall): boolean => /^(?:call|meeting)?$/i.test(subject.trim());
const nameOfCall = ({ subject, meeting }: AccountCall): string => subject.trim() || (meeting ? 'Meeting' : 'Call');

/**
 * Records are of one call when they name one transcript or one meeting, or one subject on one day. Two notes that
 * nobody gave a title are two calls, and so are two recordings: who rings twice a day writes twice.
 */
function folded(records: AccountCall[]): AccountCall[] {
  const calls: AccountCall[] = [];
  const places = new Map<string, number>();
  const sources = new Set<string>();
  for (const record of records) {
    const ids = [record.txId, record.meetingId].flatMap((id) => id || []);
    const name = `${_cfDayOf(record.at)} ${nameOfCall(record).toLowerCase()}`;
    const isAnother = isUnnamed(record) && sources.has(`${record.rank} ${places.get(name)}`);
    const keys = isAnother ? ids : [...ids, name];
    const place = keys.map((key) => places.get(key)).find((at) => at !== undefined) ?? calls.length;
    calls[place] = calls[place] ? _fold(calls[place], record) : record;
    sources.add(`${record.rank} ${place}`);
    for (const key of [...ids, name]) places.set(key, place);
  }
  return calls.map((call) => ({ ...call, subject: nameOfCall(call) })).sort((a, b) => b.at.localeCompare(a.at));
}

export function makeZoneMaterial(app: App): ZoneMaterial {
  const { store } = app;

  async function _roomEntityEmails(entityType: string, id: string): Promise<AccountThread[]> {
    const type = entityType || 'company';
    const { emails } = await askSelf(app, recordMail, { id, type });
    const sideOf = await makeSideOf(app, type, id);
    // A friend at the account may also write to the user's private mailbox.
    const told = emails.filter(({ isPrivate }) => !isPrivate);
    const sided = told.map((mail) => ({ ...mail, at: mail.sentAt, side: sideOf(mail) })).filter(({ side }) => side !== 'ours');
    const grouped = _mailGroupThreads(sided)
      .slice(0, mostThreads)
      .map(({ title, msgs }) => {
        // What was asked of a supplier or a partner in the midst of it was not for them.
        const withThem = msgs.filter(({ side }) => side === 'theirs');
        return { title, msgs: withThem.length ? withThem : msgs };
      });
    const ids = grouped.flatMap(({ msgs }) => msgs.map((mail) => mail.id));
    const texts: Record<string, string> = {};
    for (let at = 0; at < ids.length; at += messagesAtOnce)
      Object.assign(texts, (await askSelf(app, mailTexts, { ids: ids.slice(at, at + messagesAtOnce).join() })).texts);
    const threads: AccountThread[] = [];
    await eachInSteps(grouped, ({ title, msgs }) => {
      const messages = msgs.map((mail) => ({
        id: mail.id,
        dir: mail.direction === 'outbound' ? ('out' as const) : ('in' as const),
        from: mail.from ?? '',
        at: mail.at,
        // What it quotes may never have been meant for every reader.
        body: _emailThreadSegments(texts[mail.id] ?? '')[0]?.text ?? '',
      }));
      threads.push({ key: threadKey(msgs[0]?.id), subject: title, msgs: messages });
    });
    _stripCommonSig(threads.flatMap(({ msgs }) => msgs));
    return threads;
  }

  async function _roomEntityCalls(entityType: string, id: string): Promise<AccountCall[]> {
    const isContact = entityType === 'contact';
    const places = entityType === 'opportunity' ? { opportunityId: [id], oppId: [id] } : isContact ? {} : { companyId: [id] };
    const [recorded, noted, logged] = await Promise.all([
      isContact ? [] : store.find('transcript', { companyId: id }),
      notesOn(store, entityType, id),
      activitiesWith(store, isContact ? [id] : [], { entityId: [id], ...places }),
    ]);
    // A call was recorded and noted: kept to the team on one, it is on the other.
    const kept = new Set(noted.filter(isKeptToTeam).map(({ transcriptId }) => transcriptId));
    const { domains } = _ownMailIdentity(app.loadConfig());
    const isAmongUs = (activity: Activity | null): boolean => activity !== null && isInternalMeeting(activity, domains);
    const tellsOfUs = ({ activityId = '' }: { activityId?: string | undefined }): boolean => isAmongUs(store.get('activity', activityId));
    // What was written on a meeting that nobody came to is no call.
    const wasOff = ({ activityId = '' }: Note): boolean => store.get('activity', activityId)?.status === 'cancelled';
    return folded([
      ...recorded.filter((one) => !kept.has(one.id) && !tellsOfUs(one)).map(callOfTranscript),
      ...noted.filter((note) => !tellsOfUs(note) && !wasOff(note) && !isUnderReview(note)).flatMap(callOfNote),
      ...logged.filter((one) => !isAmongUs(one) && !isUnderReview(one)).flatMap((one) => callOfActivity(one, app.now())),
    ]);
  }

  function _roomIntakeEvents(entityType: string, id: string): TimelineEvent[] {
    const type = entityType || 'company';
    return submissionEvents(submissionsOf(isTableName(type) ? store.get(type, id) : null), app.loadConfig().userName);
  }

  async function _roomAutoEvents(entityType: string, id: string, blocks: readonly Block[] = []): Promise<TimelineEvent[]> {
    return timelineOf(await _roomEntityCalls(entityType, id).catch(() => []), _roomIntakeEvents(entityType, id), blocks);
  }

  async function _roomAutoRefresh(entityType: string, entityId: string, why = ''): Promise<Refreshed> {
    const type = entityType || 'company';
    const zones = (await store.find('prospect_room', { entityId })).filter(
      (zone) => (zone.entityType || 'company') === type && !withoutTimeline.has(type) && isLive(zone) && !zone.teamZone && zone.content,
    );
    const calls = zones.length ? await _roomEntityCalls(type, entityId).catch(() => []) : [];
    const rooms: Refreshed['rooms'] = [];
    for (const { id, roomToken } of zones) {
      let fresh: TimelineEvent[] | undefined;
      const fields = { autoRefreshedAt: new Date(app.now()).toISOString(), autoRefreshWhy: why };
      try {
        await app.use(publishing).republish(
          id,
          ({ autoEvents = [], ...content }) => {
            const events = timelineOf(calls, _roomIntakeEvents(type, entityId), content.blocks ?? []);
            fresh = isDeepStrictEqual(events, autoEvents) ? undefined : events;
            return fresh && { ...content, ...(fresh.length > 0 && { autoEvents: fresh }) };
          },
          // The timeline writes itself: its followers are only told of what somebody added.
          { fields, quiet: true },
        );
        rooms.push(fresh ? { id, events: fresh.length } : { id, unchanged: true });
        // The token is the page's secret, so the log has only its beginning.
        if (fresh)
          app.log(
            `[room] ${roomToken?.slice(0, 8)} republished with a fresh timeline (${why || 'auto'}): ${fresh
              .slice(0, 3)
              .map(({ title }) => title)
              .join(' | ')}`,
          );
      } catch (error) {
        rooms.push({ id, error: reasonOf(error) });
        app.log(`[room] auto-refresh failed for ${id}: ${reasonOf(error)}`);
      }
    }
    return { refreshed: rooms.filter(({ events }) => events !== undefined).length, rooms };
  }

  return { _roomEntityEmails, _roomEntityCalls, _roomIntakeEvents, _roomAutoEvents, _roomAutoRefresh };
}

function titleOf({ kind, formTitle, requested }: Act): string {
  return kind === 'quote' ? (requested ? 'Quote requested' : 'Quote metrics') : (formTitle ?? '');
}

/** A form or a quote's numbers go onto the record that the zone is about, and from there onto the zone's timeline. */
export async function fileSubmissions({ zone, added }: Arrival, app: App): Promise<void> {
  const { entityId = '', teamZone } = zone;
  const deals = new Map<string, string>();
  for (const act of teamZone ? [] : added) {
    const deal = act.kind === 'quote' && (await takeNumbers(app, zone, act));
    if (deal) deals.set(act.at, deal.id);
  }
  const type = zone.entityType || 'company';
  // The forms of a Work Zone are filed one by one, on its accounts.
  if (teamZone || type === 'work_zone' || !isTableName(type)) return;
  const record = app.store.get(type, entityId);
  if (!record) return;
  const known = submissionsOf(record);
  const sent = added
    .filter(({ kind, at }) => ['form', 'intake', 'quote'].includes(kind) && !known.some((one) => one?.at === at))
    .map((act) => ({ at: act.at, name: authorOf(zone, act), formTitle: titleOf(act), fields: act.fields ?? {} }));
  if (!sent.length) return;
  await app.store.patch(type, entityId, { roomIntake: [...known, ...sent].slice(-mostSubmissions) }, { actor: 'zone' });
  for (const { at, name, formTitle, fields } of sent) {
    const text = [
      `${formTitle || 'Form submitted'} — ${name}`,
      ...Object.entries(fields).map(([question, answer]) => `${asked(question)} ${answer}`),
    ].join('\n');
    // A note on a deal is found by its account too.
    const [about, id] = deals.has(at) ? ['opportunity', deals.get(at) ?? ''] : [type, entityId];
    await app.use(notes).addNoteToEntity(about, id, { text, date: at, kind: 'zone_form', source: 'zone', system: true });
  }
  await app.use(zoneMaterial)._roomAutoRefresh(type, entityId, 'a buyer submission');
}
