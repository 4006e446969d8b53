// An account's sections, as blocks on its tab.
import type { Contact } from '#book/contacts/shared/contact.ts';
import { _isAiNote, mayTellOfKept } from '#book/notes/shared/ai-note.ts';
import { isKeptToTeam, textOf, type Note } from '#book/notes/shared/note.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isTranscript, toldOf } from '#zones/builder/shared/transcript.ts';
import type { Block, CallLogRow } from '#zones/hub/shared/blocks.ts';
import { cut, openingOf } from '#zones/hub/shared/cut.ts';
import type { AccountCall } from '#zones/hub/shared/material.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { has } from '../../shared/requests/transcripts.ts';
import { inOrder } from '../../shared/account-rows.ts';
import { besideMeetings, momentOf } from '../../shared/meetings.ts';
import { emailsBody } from '../../shared/sections/emails.ts';
import { day } from '../../shared/sections/lines.ts';
import { standOf } from '../../shared/sections/live-dates.ts';
import { aiParts, cleanLog, noteParts, type LogDay, type LogItem } from '../../shared/sections/log.ts';
import { fixNames, oneMeeting } from '../../shared/sections/readers.ts';
import { briefBody, dealsBody, docsBody, logsBody, type FiledDocument } from '../../shared/sections/team-blocks.ts';
import * as techStack from '../../shared/sections/tech-stack.ts';
import type { AccountFacts, PageAccount } from '../door.ts';

const mostCalls = 12;
const dayMs = 86_400_000;

export interface SectionReaders {
  now(): number;
  /** What opens the section about the company. */
  overview(cid: string): Promise<string> | string;
  /** The names that a model may have misspelled. */
  people(cid: string): Promise<readonly { name: string }[]> | readonly { name: string }[];
  docs(cid: string): Promise<readonly FiledDocument[]>;
}
type Options = Pick<WorkZone, 'windowDays' | 'includeInternal'> & { forPartner: boolean };

/** Lines that the app writes about mails bear their subjects. */
const isAboutMail = ({ system, kind, noteType, source }: Note): boolean =>
  Boolean(system) || /e-?mail/i.test(`${kind} ${noteType} ${source}`);
const isByModel = (note: Note): boolean => _isAiNote(note) || note.source === 'ai';
/** Neither a model's work, which stands among the AI summaries, nor what was said in a call word for word. */
export const isWritten = (note: Note): boolean =>
  !isByModel(note) && !note.aiEvaluation && !note.isTranscript && !isTranscript(textOf(note));

export function notesFor({ notes }: Pick<AccountFacts, 'notes'>, { includeInternal, forPartner }: Omit<Options, 'windowDays'>): Note[] {
  const isForOurs = (note: Note): boolean => isAboutMail(note) || (isByModel(note) && !includeInternal && mayTellOfKept(note, notes));
  return notes.filter((note) => textOf(note) && !(isKeptToTeam(note) && !includeInternal) && !(forPartner && isForOurs(note)));
}

const noteTime = ({ date, createdAt = '' }: Note): string => date || createdAt;

/** A partner learns who works at a target, and no address. */
const isNamed = (contact: Contact): boolean => !displayName('contact', contact).includes('@');

/** The newest day first. */
function daysOf(items: { at: string; item: LogItem }[], since: number): LogDay[] {
  const recent = items.filter(({ at }) => momentOf(at) >= since).sort((a, b) => momentOf(b.at) - momentOf(a.at));
  const byDay = Map.groupBy(recent, ({ at }) => day(at));
  return cleanLog([...byDay].map(([on, of]) => ({ day: on, items: of.map(({ item }) => item) })));
}

/** What models made of calls and notes, day by day. */
function summaryLog({ calls }: AccountFacts, notes: readonly Note[], since: number, mended: (text: string) => string): LogDay[] {
  const kept = oneMeeting(calls.filter(({ ai, summary }) => ai && summary).map((call) => ({ ...call, title: call.subject })));
  return daysOf(
    [
      ...kept.map(({ at, title, summary, meeting }) => ({
        at,
        item: { k: meeting ? ('meeting' as const) : ('call' as const), t: title, x: mended(summary), ai: 1 as const },
      })),
      ...notes.filter(isByModel).map((note) => {
        const { title, text } = aiParts({ title: note.title, full: textOf(note), promptName: note.promptName });
        return { at: noteTime(note), item: { k: 'note' as const, t: title, x: mended(text), ai: 1 as const } };
      }),
    ],
    since,
  );
}

/** The calls that are told as such: a meeting that somebody wrote of stands in their note. */
function phoneCalls({ calls, meetings }: AccountFacts): AccountCall[] {
  return besideMeetings(calls, meetings).filter(({ meeting }) => !meeting);
}

/** Everything that happened, day by day; mail by conversation. */
function activityLog(facts: AccountFacts, notes: readonly Note[], since: number): LogDay[] {
  const { mails, meetings } = facts;
  return daysOf(
    [
      ...mails.map(({ at, subject, summary, count }) => ({
        at,
        item: { k: 'email' as const, t: subject, x: openingOf(summary, 240), n: count },
      })),
      ...meetings.filter(({ done }) => done).map(({ at, label }) => ({ at, item: { k: 'meeting' as const, t: label, x: '' } })),
      ...phoneCalls(facts).map(({ at, subject, summary, text, ai }) => ({
        at,
        item: { k: 'call' as const, t: subject, x: ai ? '' : toldOf({ summary, text }) },
      })),
      ...notes.map((note) => {
        const { title, text } = noteParts({ title: note.title, full: textOf(note) });
        return { at: noteTime(note), item: { k: 'note' as const, t: title || 'Note', x: text } };
      }),
    ],
    since,
  );
}

/** The transcripts themselves stay on file. */
function callRows({ calls }: AccountFacts, mended: (text: string) => string): CallLogRow[] {
  return oneMeeting(calls.map((call) => ({ ...call, title: call.subject })))
    .slice(0, mostCalls)
    .map(({ id, title, at, summary, text, ai, transcript }) => ({
      id,
      title: cut(title, 160),
      at: day(at),
      summary: cut(ai ? mended(toldOf({ summary, text })) : toldOf({ summary, text }), 4000),
      ai,
      has: has({ transcript }),
    }));
}

export interface TeamBlocks {
  build(account: PageAccount, options: Options): Promise<Block[]>;
  /** What a reader gives; null where it is missing or fails, which never stops a page. */
  get<Name extends 'overview' | 'people' | 'docs'>(reader: Name, cid: string): Promise<Awaited<ReturnType<SectionReaders[Name]>> | null>;
}

export function makeTeamBlocks(deps: SectionReaders): TeamBlocks {
  const get: TeamBlocks['get'] = async (reader, cid) => {
    try {
      return (await deps[reader](cid)) as never;
    } catch {
      return null;
    }
  };

  async function build(
    { cid, name, tell, target, facts }: PageAccount,
    { windowDays, includeInternal, forPartner }: Options,
  ): Promise<Block[]> {
    const nowMs = deps.now();
    const { brief, opps, contacts, meetings, mails, company } = facts;
    const [overview, people, docs] = await Promise.all([
      forPartner ? '' : get('overview', cid),
      get('people', cid),
      forPartner ? [] : get('docs', cid),
    ]);
    const names = [...(people ?? []), ...contacts.flatMap((one) => (one.name ? { name: one.name } : []))];
    const mended = (text: string): string => fixNames(text, names);
    const notes = notesFor(facts, { includeInternal, forPartner });
    // A call that somebody wrote of is told as the call, with their words.
    const calls = new Set(phoneCalls(facts).map(({ id }) => id));
    const written = notes.filter((note) => isWritten(note) && !calls.has(note.id));
    const since = nowMs - windowDays * dayMs;
    const tech = techStack.bodyOf(brief, company);
    const counted = logsBody(
      mails.map(({ subject, at, count }) => ({ subject, lastAt: at, count })),
      written.map((note) => ({ ...note, at: noteTime(note) })),
      phoneCalls(facts),
      meetings,
      { windowDays, includeInternal, nowMs },
    );
    const summaries = summaryLog(facts, notes, since, mended);
    const texts: Partial<Block>[] = [
      { title: 'About', body: overview ?? '' },
      {
        title: 'Where it stands',
        body: [briefBody(null, tell, nowMs), mended(standOf({ brief, opps, meetings, nowMs }))].filter(Boolean).join('\n\n'),
      },
      { title: 'Account brief', body: mended(briefBody({ ...brief, summary: '', ...(tech && { tech: [] }) }, '', nowMs)) },
      { title: techStack.TITLE, body: tech },
      {
        title: 'Deals and next steps',
        body: dealsBody(inOrder(opps), forPartner && target ? contacts.filter(isNamed) : contacts, brief, nowMs),
      },
      {
        title: 'AI summaries',
        team: 'ai',
        // Not how many: what is hidden on this page goes out of the log later.
        body: summaries.length ? 'Written by AI from calls and notes.' : '',
        log: summaries,
      },
      // The list itself stands in the log, so the text is only its counts.
      { title: 'Activity', body: counted.split('\n')[0], log: activityLog(facts, written, since) },
      { title: 'Emails', body: forPartner ? '' : emailsBody(mails, windowDays, nowMs, day) },
      { title: 'Documents on file', body: docsBody(docs ?? []) },
    ];
    const on = { kind: 'section', tab: name, cid };
    const rows = callRows(facts, mended);
    return [
      ...texts.flatMap((section) => (section.body || section.log?.length ? { ...on, ...section } : [])),
      ...(rows.length ? [{ kind: 'calllog', tab: name, cid, title: 'Calls', calls: rows }] : []),
    ];
  }

  return { build, get };
}
