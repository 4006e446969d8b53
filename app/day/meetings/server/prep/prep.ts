/** Gets the user ready for a meeting: runs their prompts on the record that it is with, and keeps what comes of it. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { askSelf } from '#core/server/own-route.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName } from '#core/shared/records.ts';
import { ai } from '#ai/models/server/door.ts';
import { _aiaResolvePrompt, factsOf } from '#ai/models/shared/analyses.ts';
import { runPrompt } from '#ai/models/shared/run-prompt.ts';
import { instantOf, localDay } from '#book/records/shared/calendar-day.ts';
import type {
  CalendarStatus,
  MeetingCandidate,
  MeetingPrep,
  NextMeeting,
  Prepared,
  PrepRequest,
  PrepSection,
  PrepSettings,
  RecordRef,
} from '../../shared/prep.ts';
import { aheadOf, asTold, ofActivity, partnersFor, prepState } from './candidates.ts';
import { build, refile } from './doc/build.ts';
import { meetingBlock, whenWords } from './matching.ts';
import { calendarSync } from './sync.ts';

const hour = 3_600_000;
const DEFAULTS: PrepSettings = { auto: true, hours: 30, perSweep: 3, perDay: 12 };
const BUILTIN = {
  name: 'Meeting prep',
  webSearch: false,
  builtin: true,
  prompt: `Prepare me for the meeting below with this customer. Use what is on file and say nothing that it doesn't support.
Write under these headings, in short lines:
Goal: what I should get out of this meeting.
Where we stand: the deal, what was promised and what is open.
People: who is there, and what matters to each.
Value: what of ours fits them, and why.
Questions: five that move the deal.
Objections: what they may say, and my answer after a dash.
Next steps: what to agree on before the meeting ends.`,
};
/** No other prompt will fare better. */
const ofProvider = /provider|api key|credit|quota|not configured/i;
const mostTries = 4;

export interface Prompt {
  name: string;
  prompt: string;
  webSearch: boolean;
  builtin?: boolean;
}
export interface PrepareOptions {
  /** The names of the prompts to run in place of those of the settings. */
  prompts?: readonly string[] | undefined;
  /** False keeps no notes on the record. */
  save?: boolean;
  auto?: boolean;
  /** False builds no document. */
  doc?: boolean;
}
export type Sweep = { ok: false; busy: true } | { ok: true; calendar: CalendarStatus; prepped: number; waiting?: number; auto?: false };

export interface MeetingPreps {
  settings(): PrepSettings;
  prompts(names?: readonly string[]): { chosen: Prompt[]; library: { name: string; webSearch: boolean }[] };
  prepare(candidate: MeetingCandidate | null, options?: PrepareOptions): Promise<Prepared>;
  /** The request of somebody who names a meeting, a record, or both. */
  prepareFor(request: PrepRequest): Promise<Prepared>;
  get(meetingId: string): Promise<MeetingPrep | null>;
  latestFor(type: string, id: string): Promise<MeetingPrep | null>;
  nextFor(type: string, id: string): Promise<NextMeeting>;
  accountsMet(days: number): Promise<{ companyId: string; startsAt: string }[]>;
  sweep(): Promise<Sweep>;
}

const hasText = ({ sections = [] }: Pick<MeetingPrep, 'sections'>): boolean => sections.some(({ text }) => text);

/** Waits longer after each failure, and gives up after the last. */
function retryable({ at, tries = 1 }: NonNullable<MeetingCandidate['prep']>, now: number): boolean {
  return tries < mostTries && now - Date.parse(at) >= 2 ** tries * 15 * 60_000;
}

export const _meetingPrep: Service<MeetingPreps> = service('meeting preps');

export function makeMeetingPrep(app: App): MeetingPreps {
  const { store, log, now } = app;
  const [ahead, calendar] = [app.use(aheadOf), app.use(calendarSync)];
  const iso = (): string => new Date(now()).toISOString();
  const system = { actor: 'system', reason: 'meeting prep' };
  let sweeps = false;
  /** To tell whom the meetings are with, the whole book is read: not each quarter of an hour in which nothing was written. */
  const comingOf = ['meeting', 'meeting_prep', 'activity', 'contact', 'company', 'partner'] as const;
  const coming = keptBy(
    app,
    'the meetings of the week',
    () => [...comingOf.map((table) => store.tableVersion(table)), app.config.changes(), Math.floor(now() / (4 * hour))].join(' '),
    // A record's page tells of its meetings a week ahead.
    () => ahead.candidates(7),
    hour,
  );

  const settings = (): PrepSettings => {
    const given = app.loadConfig().meetingPrep ?? {};
    const { hours, perSweep, perDay } = DEFAULTS;
    return { ...DEFAULTS, ...given, hours: given.hours || hours, perSweep: given.perSweep || perSweep, perDay: given.perDay || perDay };
  };

  function prompts(names?: readonly string[]): ReturnType<MeetingPreps['prompts']> {
    const all = app.loadConfig().aiPersona?.promptLibrary ?? [];
    const library = all
      .filter(({ name, prompt }) => name && prompt)
      .map(({ name, prompt, webSearch }) => ({ name, prompt, webSearch: webSearch === true }));
    const named = (name: string): Prompt | undefined => [...library, BUILTIN].find((one) => one.name.toLowerCase() === name.toLowerCase());
    const chosen = (names ?? settings().prompts ?? []).flatMap((name) => named(name) ?? []);
    const usual = library.find(({ name }) => /meeting\s*prep/i.test(name)) ?? BUILTIN;
    return { chosen: chosen.length ? chosen : [usual], library: library.map(({ name, webSearch }) => ({ name, webSearch })) };
  }

  async function runAll(candidate: MeetingCandidate, rec: RecordRef, chosen: readonly Prompt[], save: boolean): Promise<PrepSection[]> {
    const account = rec.type === 'company' ? rec.id : rec.companyId;
    const partners = await partnersFor(app, account);
    const block = meetingBlock({ ...candidate, partners }, now());
    const onFile = { ...(account && app.store.get('company', account)), ...app.store.get(tableName(rec.type), rec.id) };
    const facts = factsOf(rec.type, onFile);
    const isPerson = rec.type === 'contact' || rec.type === 'lead';
    const contact = (isPerson && facts.contact) || candidate.external[0]?.name || facts.contact;
    const start = new Date(instantOf(candidate.startsAt ?? ''));
    const day = Number.isNaN(start.getTime()) ? '' : new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' }).format(start);
    const sections: PrepSection[] = [];
    for (const { name, prompt, webSearch } of chosen) {
      const noteLabel = `${name} — ${(candidate.subject ?? '').slice(0, 80)}${day && ` · ${day}`}`;
      try {
        const answer = await askSelf(app, runPrompt, {
          entityType: rec.type,
          entityId: rec.id,
          promptName: name,
          userPrompt: _aiaResolvePrompt(prompt, { ...facts, contact }) + block,
          webSearch,
          saveAsNote: save,
          noteLabel,
        });
        sections.push({ name, text: answer.text, webSearch: answer.webSearchUsed });
      } catch (error) {
        const reason = reasonOf(error);
        sections.push({ name, text: '', error: reason });
        if (ofProvider.test(reason)) break;
      }
    }
    return sections;
  }

  /** Says on the meeting that it was prepared. */
  async function mark({ id }: MeetingCandidate, rec: RecordRef, at: string): Promise<void> {
    if (id.startsWith(ofActivity)) await store.patch('activity', id.slice(ofActivity.length), { prepAt: at }, system);
    else await store.patch('meeting', id, { prepAt: at, rec }, system);
  }

  async function prepare(given: MeetingCandidate | null, options: PrepareOptions = {}): Promise<Prepared> {
    const { save = true, auto = false, doc = true } = options;
    const candidate = given && asTold(given);
    const rec = candidate?.rec;
    if (!candidate || !rec) throw new Error('Pick who the meeting is with first.');
    const { chosen } = prompts(options.prompts);
    const sections = await runAll(candidate, rec, chosen, save);
    const { id, subject = '', startsAt = '' } = candidate;
    const names = chosen.map(({ name }) => name);
    const at = iso();
    const row: MeetingPrep = { id, meetingId: id, subject, startsAt, rec, sections, prompts: names, at, auto, error: '' };
    const before = store.get('meeting_prep', id);
    if (!hasText(row)) {
      row.error = sections.findLast(({ error }) => error)?.error || 'nothing came back';
      if (before && hasText(before)) return { ...before, error: row.error };
      return store.put('meeting_prep', { ...row, tries: (before?.tries ?? 0) + 1 }, system);
    }
    await store.put('meeting_prep', { ...row, ...(before?.doc && { doc: before.doc }) }, system);
    await mark(candidate, rec, at).catch(() => {});
    if (!doc) return row;
    try {
      const { at: builtAt, via, docId } = await build(app, id, candidate);
      return { ...row, doc: { at: builtAt, via, docId } };
    } catch (error) {
      log(`[meetings] prep document for "${subject}": ${reasonOf(error)}`);
      return row;
    }
  }

  async function prepareFor({
    meetingId = '',
    type = '',
    id = '',
    name = '',
    company,
    title = '',
    when = '',
    prompts: names,
  }: PrepRequest) {
    const given: RecordRef | undefined = type && id ? { type, id, name, ...(company && { company }) } : undefined;
    const known = await ahead.idOf(meetingId);
    const found = known && (await ahead.candidates(30)).find((one) => one.id === known);
    // A stored company id tells whose partners and deals belong to it.
    const companyId = given && (type === 'company' ? id : String(Object(store.get(type as 'contact', id))['companyId'] ?? ''));
    const direct = given && { ...given, companyId: companyId ?? '' };
    if (found) return prepare(direct ? { ...found, rec: direct, via: 'record' } : found, { prompts: names });
    if (!direct) return prepare(null);
    const meeting = { id: known || `rec:${type}:${id}`, subject: title || name, ...(when && { startsAt: when }) };
    return prepare(await ahead.match(meeting, direct), { prompts: names });
  }

  async function preparedToday(): Promise<number> {
    const today = localDay(new Date(now()));
    return (await store.find('meeting_prep', { auto: true })).filter(({ at }) => localDay(new Date(at)) === today).length;
  }

  async function sweepOnce(): Promise<Sweep> {
    const status = await calendar.run();
    const { auto, hours, perSweep, perDay } = settings();
    const meetings = await coming();
    for (const { id, rec } of meetings) {
      await refile(app, id).catch((error: unknown) => log(`[meetings] the filed page of a moved meeting: ${reasonOf(error)}`));
      if (id.startsWith(ofActivity) || !rec || store.get('meeting', id)?.rec?.id === rec.id) continue;
      await store.patch('meeting', id, { rec }, system);
    }
    if (!auto) return { ok: true, calendar: status, prepped: 0, auto: false };
    const isDue = ({ worth, prep, startsAt = '' }: MeetingCandidate): boolean => {
      const start = Date.parse(startsAt);
      return worth && (!prep || (!prep.ok && retryable(prep, now()))) && start > now() && start <= now() + hours * hour;
    };
    const due = (await ahead.ofWork(meetings)).filter(isDue);
    const room = app.use(ai)._aiReady() ? Math.min(perSweep, perDay - (await preparedToday())) : 0;
    let prepped = 0;
    for (const candidate of due) {
      if (prepped >= room) break;
      const { subject = '', startsAt = '', rec } = candidate;
      const prep = await prepare(candidate, { auto: true });
      if (prep.error) {
        log(`[meetings] auto-prep "${subject}": ${prep.error}`);
        if (ofProvider.test(prep.error)) break;
        continue;
      }
      prepped += 1;
      log(`[meetings] prepped "${subject}" (${whenWords(startsAt, now())}) on ${rec?.name} with ${prep.prompts.join(', ')}`);
    }
    return { ok: true, calendar: status, prepped, waiting: due.length - prepped };
  }

  return {
    settings,
    prompts,
    prepare,
    prepareFor,
    get: async (meetingId) => store.get('meeting_prep', await ahead.idOf(meetingId)),
    async latestFor(type, id) {
      const preps = (await store.find('meeting_prep')).filter(({ rec }) => rec.id === id && (!type || rec.type === type));
      return preps.filter(hasText).toSorted((a, b) => b.at.localeCompare(a.at))[0] ?? null;
    },
    async nextFor(type, id) {
      const isTheirs = ({ rec }: { rec: RecordRef }): boolean => rec.id === id || (type === 'company' && rec.companyId === id);
      const next = id ? (await ahead.known(7, id)).find(isTheirs) : undefined;
      if (!next) return { meeting: null, prep: null };
      const { subject = '', startsAt = '', rec } = next;
      const { ok: ready = false, at = '', error = '' } = prepState(store.get('meeting_prep', next.id)) ?? {};
      const dateOnly = /^\d{4}-\d{2}-\d{2}$/.test(startsAt);
      return {
        meeting: { id: next.id, subject: (subject || 'Meeting').slice(0, 200), startsAt, dateOnly, name: rec.name.slice(0, 160) },
        prep: { ready, at, error: ready ? '' : error.slice(0, 200) },
      };
    },
    async accountsMet(days) {
      const met = await ahead.candidates(days);
      return met.flatMap(({ rec, startsAt = '' }) => {
        const companyId = rec?.type === 'company' ? rec.id : rec?.companyId;
        return companyId ? [{ companyId, startsAt }] : [];
      });
    },
    async sweep() {
      if (sweeps) return { ok: false, busy: true };
      sweeps = true;
      try {
        return await sweepOnce();
      } finally {
        sweeps = false;
      }
    },
  };
}
