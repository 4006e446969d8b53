// What an AI makes of one view of the team's work, and what is kept of that.
import { randomInt } from 'node:crypto';
import { ai, providers } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import { companies } from '#book/companies/server/door.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import { closedAt } from '#book/deals/shared/closed-at.ts';
import { historyOf, isClosed, isWon } from '#book/deals/shared/stages.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { TeamEntry } from '#team/sync/shared/journal.ts';
import { fromJournal, typeOfMetric } from '../shared/calls.ts';
import { panelCorpus, type Panel } from '../shared/panels.ts';
import { _tsRosterMatch, isMetric, metrics, type Metric, type TeamMember } from '../shared/reps.ts';
import { aiSummary, type AiAnswer, type AiRead, type PastRead, type View } from '../shared/routes.ts';
import type { ReadsParts } from './door.ts';
import { panelOf, type Numbers } from './numbers.ts';
import { _tsFiscalStart, _tsRoster } from './roster.ts';
import '#zones/hub/shared/config.ts';

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    ai_read: AiRead & BaseRecord;
  }
}

const keptMs = 90 * 86_400_000;
const mostEvidence = 60;
const text = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value) : '').trim();

/** Keeps a read, and lets go of those that are older than 90 days; nothing when it can't be kept. */
export async function _aiReadSave({ store, now }: App, read: AiRead): Promise<(AiRead & BaseRecord) | undefined> {
  const at = now();
  const id = `air_${at.toString(36)}${randomInt(36 ** 4)
    .toString(36)
    .padStart(4, '0')}`;
  const row = { ...read, id, runAt: new Date(at).toISOString(), runAtMs: at };
  try {
    await store.put('ai_read', row, { actor: 'system' });
  } catch {
    return undefined;
  }
  for (const old of store.findLite('ai_read', ['runAtMs']))
    if (Number(old.runAtMs) && Number(old.runAtMs) < at - keptMs)
      await store.remove('ai_read', old.id, { actor: 'system' }).catch(() => {});
  return row;
}

/** The reads of one view, or of all, the newest first. */
export function _aiReadHistory({ store }: App, scope?: string, limit = 0): (AiRead & BaseRecord)[] {
  const rows = store.getAll('ai_read').filter((read) => !scope || read.scope === scope);
  return rows.toSorted((a, b) => (b.runAtMs ?? 0) - (a.runAtMs ?? 0)).slice(0, Math.min(50, Math.max(1, limit || 12)));
}

/** What makes two reads those of the same view. */
export function scopeOf({ metric = '', rep = '', range = '', from = '', to = '' }: View): string {
  return [metric, rep, range, ...(range === 'custom' ? [from, to] : [])].join('|');
}

/** One line for each entry of the team feed that a read looks at. */
export function evidenceLine({ t, authorEmail, entityRef, payload, kind }: TeamEntry, roster: readonly TeamMember[]): string {
  const member = _tsRosterMatch(roster, authorEmail);
  const who = member ? member.name || member.email : authorEmail.split('@')[0];
  const named = [entityRef.company, entityRef.name, payload['name'], payload['subject'], payload['title']].map(text).filter(Boolean);
  const about = [...new Set(named)].slice(0, 2).join(' · ') || kind;
  const { from, to, stage, activityType, recipients, body } = payload;
  const amount = amountOf(payload as Pick<Opportunity, 'amount'>);
  const extra = [
    (stage || to) && `stage ${from ? `${text(from)} → ` : ''}${text(to) || text(stage)}`,
    amount && `$${amount.toLocaleString('en-US')}`,
    text(activityType),
    recipients && `${text(recipients)} recipients`,
    text(body).slice(0, 120),
  ].filter(Boolean);
  return `${localDay(new Date(t))} ${who}: ${about}${extra.length ? ` (${extra.join(', ')})` : ''}`;
}

/** That a deal was made, for a read of the new ones. */
function eventFact({ kind, entityRef, payload }: TeamEntry): string | undefined {
  if (kind !== 'opp_new') return undefined;
  return `${text(entityRef.name) || 'A deal'} at ${text(entityRef.company) || 'no account'} was made in ${text(payload['stage']) || 'its first stage'}`;
}

const ofMetric: { readonly [Key in Metric]: readonly string[] } = {
  revenue: ['stage_change'],
  won: ['stage_change'],
  opsNew: ['opp_new'],
  opsAdvanced: ['stage_change'],
  calls: ['activity', 'call_summary'],
  callsBooked: ['call_booked'],
  meetingsHeld: ['activity', 'call_summary'],
  emails: ['email_out'],
  leadsConverted: ['lead_converted'],
  contacts: ['contact_new'],
  notes: ['note'],
};

const isOfWins = (metric: Metric): boolean => metric === 'won' || metric === 'revenue';

/** Whether an entry tells of what the category counts: a deal that moved on is not yet won, and a task is no call. */
function isAbout(metric: Metric, entry: TeamEntry): boolean {
  if (!ofMetric[metric].includes(entry.kind)) return false;
  if (isOfWins(metric)) return isWon({ stage: text(entry.payload['to']) });
  const type = typeOfMetric[metric];
  return !type || fromJournal(entry, '')?.type === type;
}

const task = `You read what a sales team did for its manager. Judge from the lines below alone, name accounts and people as they are written, and invent nothing.
Answer with one JSON object and nothing else:
{"headline": "the one thing to know, in a sentence",
 "evaluation": "three to five sentences: what happened, what it means, what is missing",
 "keyAccounts": [{"account": "as written", "status": "where it stands, in a few words"}],
 "highlights": ["what to know, at most five"],
 "nextSteps": ["what the manager should do, at most five"]}`;

/** Of closed deals, only those that were won are read; new ones stand beside them. */
const rowsIn = (panel: Panel, metric: Metric): number =>
  'total' in panel ? panel.total : (isOfWins(metric) ? 0 : panel.createdN) + panel.advancedN;
const texts = (list: unknown): string[] => (Array.isArray(list) ? list.map(text).filter(Boolean).slice(0, 8) : []);

export async function readView(app: App, numbers: Numbers, view: View): Promise<AiAnswer | Refused> {
  const metric = isMetric(view.metric) ? view.metric : 'calls';
  const rep = view.rep ?? '';
  const { window, all } = numbers;
  const panel = panelOf(numbers, metric, rep);
  const roster = _tsRoster(app);
  const theirs = all.entries.filter((entry) => isAbout(metric, entry) && (!rep || all.people.ofEntry(entry)?.name === rep));
  const evidence = theirs.slice(-mostEvidence).map((entry) => {
    const fact = metric === 'opsNew' ? eventFact(entry) : undefined;
    return { line: evidenceLine(entry, roster), ...(fact && { fact }) };
  });
  const sources = Math.max(rowsIn(panel, metric), theirs.length);
  if (!sources) return { ok: true, empty: true, windowLabel: window.label };

  const who = rep || 'whole team';
  const feed = evidence.length ? `\n\nFROM THE TEAM’S JOURNAL:\n${evidence.map(({ line }) => `- ${line}`).join('\n')}` : '';
  const prompt = `${metrics[metric]}, ${who}, ${window.label}\n\n${panelCorpus(panel, { who, window: window.label })}${feed}`;
  const call = { task: 'analyze', kind: 'json', maxTokens: 1500 } as const;
  const said = await app.use(ai)._aiGen({ ...call, system: task, prompt, feature: 'team reads' });
  if (!said.ok) return { ok: false, error: said.error };
  const read = answerObject(said.text);
  if (!read || !text(read['evaluation'])) return { ok: false, error: 'The AI’s answer could not be read. Try again.' };

  const index = await app.use(companies).index();
  const accounts = (Array.isArray(read['keyAccounts']) ? read['keyAccounts'] : []).flatMap(
    (each: { account?: unknown; status?: unknown }) => {
      const account = text(each?.account);
      const companyId = account && index.named(account);
      return account ? [{ account, status: text(each.status), ...(companyId && { companyId }) }] : [];
    },
  );
  const made: AiRead = {
    scope: scopeOf({ ...view, metric, rep }),
    v: 2,
    headline: text(read['headline']),
    evaluation: text(read['evaluation']),
    highlights: texts(read['highlights']),
    nextSteps: texts(read['nextSteps']),
    keyAccounts: accounts.slice(0, 8),
    label: `${metrics[metric]} · ${who} · ${window.label}`,
    sources,
    model: app.use(providers).destination({ task: call.task }).model,
    metric,
    metricLabel: metrics[metric],
    rep,
    since: new Date(window.since).toISOString(),
    until: new Date(window.until).toISOString(),
    windowLabel: window.label,
    evidence,
  };
  const kept = await _aiReadSave(app, made);
  return { ok: true, ...made, ...kept, generatedAt: new Date(app.now()).toISOString(), stored: Boolean(kept) };
}

export function pastReads(app: App, view: View): PastRead[] {
  const metric = isMetric(view.metric) ? view.metric : 'calls';
  return _aiReadHistory(app, scopeOf({ ...view, metric })).map(({ id, runAt, label, sources, model }) => ({
    id,
    runAt,
    label,
    sources,
    model,
  }));
}

/** Whether a row of a table was written after a moment; the index of writes tells without a look at the others. */
function isNewer({ store }: App, table: 'activity' | 'note' | 'corp_journal', after: number): boolean {
  store.ensureTable(table);
  if (table === 'corp_journal')
    return store.rawAll(`SELECT 1 FROM corp_journal WHERE ${indexedValue('t')} > ? LIMIT 1`, [after]).length > 0;
  const since = new Date(after).toISOString();
  return (
    store.rawAll(`SELECT 1 FROM "${table}" WHERE coalesce(data ->> 'updatedAt', data ->> 'createdAt') > ? LIMIT 1`, [since]).length > 0
  );
}

const time = (value: unknown): number => Date.parse(String(value ?? '')) || 0;

/**
 * When it became known that a deal is closed. One that was open in the app until then may bear a close date that had long
 * passed; one that came closed counts by its date.
 */
function closingKnownAt(deal: Opportunity): number {
  const move = historyOf(deal).findLast((change) => change?.stage === deal.stage && change?.from);
  return Math.max(time(move?.at), time(closedAt(deal) || deal.closeDate));
}

/** The deals that closed, or changed while they are open, after a moment. */
async function isDealNewer(app: App, after: number, closedOnly: boolean): Promise<boolean> {
  // Without `closedDay`: what counts is the moment.
  const fields = ['stage', 'stageHistory', 'closeDate', 'closedAt', 'wonAt', 'lostAt', 'stageEnteredAt', 'updatedAt', 'createdAt'] as const;
  let isNewer = false;
  await eachInSteps(await app.store.findLiteSoon('opportunity', fields), (row) => {
    const deal = row as unknown as Opportunity;
    const isTouched = time(deal.updatedAt || deal.createdAt) > after;
    const isOver = isClosed(deal);
    isNewer = isOver ? (closedOnly || isTouched) && closingKnownAt(deal) > after : !closedOnly && isTouched;
    return !isNewer;
  });
  return isNewer;
}

/** What the upkeep of a manager's zone asks of these reads. */
export function makeReadsParts(app: App): ReadsParts {
  const quietly = async (look: () => boolean | Promise<boolean>): Promise<boolean> => {
    try {
      return await look();
    } catch {
      return false;
    }
  };
  return {
    seed: Object.keys(metrics),
    readsAll: () => app.store.getAll('ai_read'),
    fiscalStart: () => _tsFiscalStart(app),
    log: app.log,
    enabled() {
      if (app.loadConfig().zoneReadsAuto === false) return { on: false, why: 'switched off' };
      if (!app.use(ai)._aiReady()) return { on: false, why: 'no AI provider is set up' };
      const zones = app.store.findLite('work_zone', ['lens', 'url', 'unpublishedAt', 'demo']);
      // The demonstration page has made-up reads.
      const isLive = zones.some(({ lens, url, unpublishedAt, demo }) => lens === 'manager' && url && !unpublishedAt && !demo);
      return isLive ? { on: true, why: '' } : { on: false, why: 'no manager zone is live' };
    },
    changedSince: (after) =>
      quietly(
        () =>
          isNewer(app, 'activity', after) ||
          isNewer(app, 'note', after) ||
          isNewer(app, 'corp_journal', after) ||
          isDealNewer(app, after, false),
      ),
    closedSince: (after) => quietly(() => isDealNewer(app, after, true)),
    async runRead({ metric, rep, range }) {
      try {
        return await app.api(aiSummary, { metric, rep, range });
      } catch (error) {
        return { ok: false, error: reasonOf(error) };
      }
    },
  };
}
