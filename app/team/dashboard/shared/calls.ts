// The team's calls and meetings as one list without doubles, whether they were recorded, noted or only logged as done.
import { outcomeOf } from '#book/notes/shared/activity.ts';
import { leavesPriceOut } from '#book/notes/shared/evaluation.ts';
import { _isMeetingType } from '#day/calendar/shared/activity-types.ts';
import type { TeamEntry } from '#team/sync/shared/journal.ts';
import { metrics, type Metric } from './reps.ts';

export type CallType = 'call' | 'meeting';

/** What a list is made from: a recording, a note or a logged activity, of one's own or out of the team feed. */
export interface CallSource {
  at?: number;
  t?: number;
  rep: string;
  installId: string;
  company?: string;
  companyId?: string;
  title?: string;
  type?: string;
  noteType?: string;
  activityType?: string;
  summary?: string;
  highlights?: unknown;
  nextSteps?: unknown;
  customerActions?: unknown;
  objections?: unknown;
  openPricing?: unknown;
  durationMs?: number;
  logged?: boolean;
  fromNote?: boolean;
  transcriptId?: string;
  hasAudio?: boolean;
  mine?: boolean;
  /** Its entry in the journal, by which its recording can be asked for, and who has that. */
  eid?: string;
  repEmail?: string;
}
export interface CallRow extends Required<
  Pick<
    CallSource,
    'at' | 'rep' | 'installId' | 'company' | 'companyId' | 'title' | 'summary' | 'durationMs' | 'logged' | 'mine' | 'eid' | 'repEmail'
  >
> {
  type: CallType;
  highlights: string[];
  nextSteps: string[];
  customerActions: string[];
  objections: string[];
  openPricing: string;
  recorded: boolean;
}

/** Two rows of one account and one rep within this time tell of the same conversation. */
const sameMeetingMs = 90 * 60_000;

const text = (value: unknown): string => (typeof value === 'string' ? value : '').trim();
function textOf(item: unknown): string {
  const { text: words, title, name } = Object(item) as { text?: unknown; title?: unknown; name?: unknown };
  return text(item) || text(words) || text(title) || text(name);
}
const list = (value: unknown, most: number): string[] => (Array.isArray(value) ? value.map(textOf).filter(Boolean).slice(0, most) : []);

/** What is open of the price; a note often says only that it was not talked about. */
export function pricing(value: unknown): string {
  const { text: words, summary } = Object(value) as { text?: unknown; summary?: unknown };
  const said = text(value) || text(words) || text(summary);
  return leavesPriceOut(said) ? '' : said.slice(0, 400);
}

export interface NoteParts {
  summary: string;
  highlights: string[];
  nextSteps: string[];
  customerActions: string[];
  openPricing: string;
}
export interface CallNote {
  text?: string;
  aiEvaluation?: string;
  aiHighlights?: unknown;
  aiNextSteps?: unknown;
  aiCustomerActions?: unknown;
  aiOpenPricing?: unknown;
}

const transcript = 'transcript:';
const labels = ['meeting summary:', 'summary:', transcript];

/** A text without the label that it begins with. */
export function _tsNoteStripLabel(given: string): string {
  const words = given.trimStart();
  const label = labels.find((each) => words.toLowerCase().startsWith(each));
  return (label ? words.slice(label.length).replace(/^\n/, '') : words).trim();
}
const begins = ({ text: words = '' }: CallNote, label: string): boolean => words.trimStart().toLowerCase().startsWith(label);
const beforeTranscript = (words: string): string => words.split(/\n[^\S\n]*transcript:/i)[0]!;
const isRead = ({ aiEvaluation, aiHighlights }: CallNote): boolean => Boolean(text(aiEvaluation)) || list(aiHighlights, 1).length > 0;

/** The note with a summary; where nobody wrote one and no AI read the transcript, that itself. */
function labelledOf(notes: readonly CallNote[]): CallNote | undefined {
  const summary = notes.find((note) => labels.some((label) => label !== transcript && begins(note, label)));
  return summary ?? (notes.some(isRead) ? undefined : notes.find((note) => begins(note, transcript)));
}

/** The recap that the notes of one call hold. */
export function noteParts(notes: readonly CallNote[]): NoteParts {
  const [read, labelled] = [notes.find(isRead), labelledOf(notes)];
  const own = labelled ? _tsNoteStripLabel(beforeTranscript(labelled.text ?? '')) : '';
  return {
    summary: (own || text(read?.aiEvaluation)).slice(0, 1500),
    highlights: list(read?.aiHighlights, 8),
    nextSteps: list(read?.aiNextSteps, 6),
    customerActions: list(read?.aiCustomerActions, 6),
    openPricing: pricing(read?.aiOpenPricing),
  };
}

/** The same in one text, for who reads the summary and not the transcript. */
export function _tsSummaryFromNoteGroup(notes: readonly CallNote[]): string {
  const labelled = labelledOf(notes);
  if (labelled) return _tsNoteStripLabel(beforeTranscript(labelled.text ?? ''));
  const read = notes.find(isRead);
  const [highlights, nextSteps] = [list(read?.aiHighlights, Infinity), list(read?.aiNextSteps, Infinity)];
  const parts = [
    text(read?.aiEvaluation),
    highlights.length > 0 && `Highlights: ${highlights.join(' · ')}`,
    nextSteps.length > 0 && `Next steps: ${nextSteps.join(' · ')}`,
  ];
  return parts.filter(Boolean).join('\n\n');
}

/** A whole recap as one text. */
export function fullRead(base: string, parts: Partial<NoteParts>, hasSections = false): string {
  const lines = [base.trim()].filter(Boolean);
  const section = (title: string, given: readonly string[] = []): void => {
    const entries = given.map((entry) => entry.trim()).filter(Boolean);
    if (entries.length) lines.push(...(lines.length ? [''] : []), `${title}:`, ...entries.map((entry) => `• ${entry}`));
  };
  if (!hasSections) {
    section('Highlights', parts.highlights);
    section('Next steps', parts.nextSteps);
  }
  section('What they owe us', parts.customerActions);
  if (parts.openPricing?.trim()) lines.push(...(lines.length ? [''] : []), `Pricing and commercials: ${parts.openPricing.trim()}`);
  return lines.join('\n');
}

export function typeOf(title: string, hint = ''): CallType {
  if (_isMeetingType(hint)) return 'meeting';
  if (/call/i.test(hint)) return 'call';
  return /\b(?:meeting|demo|workshop|discovery|review|qbr|kick-?off|onsite)\b/i.test(title) ? 'meeting' : 'call';
}

export function row(source: CallSource): CallRow {
  const { at, t, rep, installId, company = '', companyId = '', summary, durationMs = 0, logged = false, mine = false } = source;
  const title = text(source.title).slice(0, 140) || 'Call';
  const type = source.type === 'call' || source.type === 'meeting' ? source.type : typeOf(title, source.noteType || source.activityType);
  return {
    at: at ?? t ?? 0,
    rep,
    installId,
    company,
    companyId,
    title,
    type,
    summary: text(summary).slice(0, 1500),
    highlights: list(source.highlights, 8),
    nextSteps: list(source.nextSteps, 6),
    customerActions: list(source.customerActions, 6),
    objections: list(source.objections, 6),
    openPricing: pricing(source.openPricing),
    durationMs,
    logged,
    recorded: Boolean(source.transcriptId || source.hasAudio),
    mine,
    eid: source.eid ?? '',
    repEmail: source.repEmail ?? '',
  };
}

/** What an entry of the team feed tells of a call or a meeting; nothing for any other entry. */
export function sourceOf({ kind, entityRef, payload, t, installId, eid, authorEmail }: TeamEntry, rep: string): CallSource | undefined {
  const name = entityRef.name ?? '';
  const of = { rep, installId, at: t, company: entityRef.company ?? '', eid, repEmail: authorEmail };
  const { title, noteType = '', activityType = '', subject } = payload as Partial<Record<string, string>>;
  if (kind === 'call_summary') {
    const called = name || title || 'Call';
    return { ...payload, ...of, title: called, type: typeOf(called, text(payload['kind'])) };
  }
  if (kind === 'activity') {
    const isMeeting = _isMeetingType(activityType);
    if (/internal/i.test(activityType) || (!isMeeting && !/call/i.test(activityType))) return undefined;
    const type = isMeeting ? 'meeting' : 'call';
    return { ...of, type, title: subject || name || (isMeeting ? 'Meeting' : 'Call'), summary: outcomeOf(payload), logged: true };
  }
  const type = noteType.toLowerCase();
  if (kind !== 'note' || (type !== 'meeting' && type !== 'call') || !text(payload['aiEvaluation'])) return undefined;
  return {
    ...of,
    type,
    title: title || (type === 'call' ? 'Call' : 'Meeting'),
    summary: text(payload['aiEvaluation']),
    highlights: payload['aiHighlights'],
    nextSteps: payload['aiNextSteps'],
    customerActions: payload['aiCustomerActions'],
    openPricing: payload['aiOpenPricing'],
    transcriptId: text(payload['transcriptId']),
    fromNote: true,
  };
}
export function fromJournal(entry: TeamEntry, rep: string): CallRow | undefined {
  const source = sourceOf(entry, rep);
  return source && row(source);
}

const accountOf = ({ companyId, company = '' }: Pick<CallSource, 'companyId' | 'company'>): string => companyId || company.toLowerCase();
const timeOf = ({ t, at }: CallSource): number => t ?? at ?? 0;

/** Folds notes into the recordings of their calls, and drops what was logged of a call that is there already. */
export function oneMeeting(given: readonly CallSource[]): CallSource[] {
  const byAccount = Map.groupBy(given, (source) => [accountOf(source), source.rep, source.installId].join('\n'));
  const near = (source: CallSource): CallSource[] => {
    if (!accountOf(source)) return [];
    const group = byAccount.get([accountOf(source), source.rep, source.installId].join('\n')) ?? [];
    return group.filter((other) => {
      const isOfOne = source.transcriptId && source.transcriptId === other.transcriptId;
      return other !== source && (isOfOne || Math.abs(timeOf(other) - timeOf(source)) <= sameMeetingMs);
    });
  };
  const nearest = (source: CallSource, isWanted: (other: CallSource) => boolean): CallSource | undefined => {
    const apart = (other: CallSource): number => Math.abs(timeOf(other) - timeOf(source));
    return near(source)
      .filter(isWanted)
      .toSorted((a, b) => apart(a) - apart(b))[0];
  };
  const dropped = new Set<CallSource>();
  for (const note of given.filter(({ fromNote }) => fromNote)) {
    const recording = nearest(note, ({ logged, fromNote }) => !logged && !fromNote);
    if (!recording) continue;
    for (const field of ['nextSteps', 'summary', 'highlights', 'customerActions', 'objections', 'openPricing'] as const) {
      const held = recording[field];
      if (!(Array.isArray(held) ? held.length : held)) Object.assign(recording, { [field]: note[field] });
    }
    dropped.add(note);
  }
  for (const source of given) if (source.logged && near(source).some((other) => !other.logged && !dropped.has(other))) dropped.add(source);
  for (const spoken of given) {
    const entry = spoken.logged ? undefined : nearest(spoken, ({ logged }) => Boolean(logged));
    if (!entry) continue;
    // Whoever logged it knows whether they met; a recording is told only by its title.
    if (entry.type) spoken.type = entry.type;
    // Their words stand where the AI wrote none, and a note has no length.
    spoken.summary ||= entry.summary ?? '';
    spoken.durationMs ||= entry.durationMs ?? 0;
  }
  return given.filter((source) => !dropped.has(source));
}

/** Drops logged meetings that tell of one that is there already. */
export function oneEach(rows: readonly CallRow[]): CallRow[] {
  const keyOf = (each: CallRow): string => `${accountOf(each)}\n${each.rep}`;
  const real = Map.groupBy(
    rows.filter(({ type, logged }) => type === 'meeting' && !logged),
    keyOf,
  );
  const kept = new Map<string, CallRow[]>();
  const isNear = (a: CallRow, b: CallRow): boolean => Math.abs(a.at - b.at) <= sameMeetingMs;
  return rows
    .toSorted((a, b) => a.at - b.at)
    .filter((each) => {
      if (!each.logged || each.type !== 'meeting' || !accountOf(each)) return true;
      const key = keyOf(each);
      const logged = kept.get(key) ?? [];
      if ([...(real.get(key) ?? []), ...logged].some((other) => isNear(other, each))) return false;
      kept.set(key, [...logged, each]);
      return true;
    });
}

export interface TeamOptions {
  since?: number | undefined;
  until?: number | undefined;
  meInstallId: string;
  nameOf(entry: TeamEntry): string;
}

/** The manager's own calls and those of the team feed, the newest first. */
export function team(own: readonly CallSource[], entries: readonly TeamEntry[], options: TeamOptions): CallRow[] {
  const { since = 0, until = Infinity, meInstallId, nameOf } = options;
  const theirs = entries
    .filter(({ t, installId }) => t >= since && t <= until && installId !== meInstallId)
    .flatMap((entry) => sourceOf(entry, nameOf(entry)) ?? []);
  const rows = [...own.map((source) => ({ mine: true, ...source })), ...oneMeeting(theirs)].map(row);
  return oneEach(rows).toSorted((a, b) => b.at - a.at);
}

export interface KeyAccount {
  company: string;
  companyId: string;
  n: number;
  lastAt: number;
  reps: string[];
  openItems: number;
  objections: number;
  pricing: boolean;
}
export interface CallsPanel {
  kind: 'calls';
  v: 2;
  metric: string;
  what: 'meetings' | 'calls' | 'calls and meetings';
  total: number;
  calls: number;
  meetings: number;
  minutes: number;
  withSummary: number;
  nextSteps: number;
  customerActions: number;
  objections: number;
  reps: string[];
  accounts: { label: string; n: number }[];
  keyAccounts: KeyAccount[];
  rows: CallRow[];
  shown: number;
}

export const typeOfMetric: { readonly [Key in Metric]?: CallType } = { calls: 'call', meetingsHeld: 'meeting' };

export interface PanelOptions {
  metric: string;
  /** Whether a rep's rows count; everyone's when absent. */
  keep?: ((rep: string) => boolean) | undefined;
  limit?: number | undefined;
}

export function panel(sources: readonly CallRow[], { metric, keep = () => true, limit = 0 }: PanelOptions): CallsPanel {
  const type = Object.hasOwn(metrics, metric) ? typeOfMetric[metric as Metric] : undefined;
  const rows = sources.filter((each) => keep(each.rep) && (!type || each.type === type)).toSorted((a, b) => b.at - a.at);
  const sum = (of: (each: CallRow) => number): number => rows.reduce((total, each) => total + of(each), 0);
  const groups = [...Map.groupBy(rows, ({ company }) => company)].map(([company, all]): KeyAccount => ({
    company,
    companyId: all.find(({ companyId }) => companyId)?.companyId ?? '',
    n: all.length,
    lastAt: Math.max(...all.map(({ at }) => at)),
    reps: [...new Set(all.map(({ rep }) => rep))],
    openItems: all.reduce((total, each) => total + each.nextSteps.length + each.customerActions.length, 0),
    objections: all.reduce((total, { objections }) => total + objections.length, 0),
    pricing: all.some(({ openPricing }) => openPricing),
  }));
  const accounts = groups.toSorted((a, b) => b.n - a.n || b.lastAt - a.lastAt);
  const shown = rows.slice(0, Math.min(60, Math.max(1, limit || 30)));
  return {
    kind: 'calls',
    v: 2,
    metric,
    what: type === 'meeting' ? 'meetings' : type === 'call' ? 'calls' : 'calls and meetings',
    total: rows.length,
    calls: rows.filter((each) => each.type === 'call').length,
    meetings: rows.filter((each) => each.type === 'meeting').length,
    minutes: Math.round(sum(({ durationMs }) => durationMs) / 60_000),
    withSummary: rows.filter(({ summary }) => summary).length,
    nextSteps: sum(({ nextSteps }) => nextSteps.length),
    customerActions: sum(({ customerActions }) => customerActions.length),
    objections: sum(({ objections }) => objections.length),
    reps: [...new Set(rows.map(({ rep }) => rep))],
    accounts: accounts.slice(0, 12).map(({ company, n }) => ({ label: company || '(no account)', n })),
    keyAccounts: accounts.filter(({ company }) => company).slice(0, 6),
    rows: shown,
    shown: shown.length,
  };
}
