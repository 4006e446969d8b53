/** The stored rules and the log of their runs. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { _newsLines } from '#book/companies/shared/news-texts.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _engDefaultRules, type ActionResult, type Rule, type Run } from '../shared/rule.ts';
import { engagementTriggers } from '../shared/triggers.ts';
import type { Subject } from './door.ts';

export const bySystem = { actor: 'system' } as const;
export const nowOf = (app: App): string => new Date(app.now()).toISOString();
/** A lead may be no more than a firm from a fair, or a number that called. */
export const whoIs = ({ type, rec }: Subject): string => displayName(type, rec) || firstText(rec, 'company', 'phone') || rec.id;

/** The text of an action for one record; for many at once its tokens are left open. */
export function filled(text: string, subject: Subject | null): string {
  return text.replace(/\{(name|headlines)\}/g, (_, token) => {
    if (!subject) return '…';
    return token === 'name' ? whoIs(subject) : _newsLines(subject.rec);
  });
}

const mostRuns = 300;

/** For what must not fail the event that it is done for. */
export async function orLog<Result>(app: App, what: string, work: () => Result | Promise<Result>): Promise<Result | undefined> {
  try {
    return await work();
  } catch (failure) {
    app.log(`[automations] ${what}: ${reasonOf(failure)}`);
    return undefined;
  }
}

/** The enabled rules with a trigger of this type. Every write asks, so the table is read only after it changed. */
export const rulesFor: Service<(trigger: string) => readonly Rule[]> = service('the rules by trigger');

export function makeRulesFor({ store }: App): (trigger: string) => readonly Rule[] {
  let kept = { version: NaN, byTrigger: new Map<string | undefined, Rule[]>() };
  return (trigger) => {
    const version = store.tableVersion('automation');
    if (version !== kept.version) {
      const enabled = store.getAll('automation').filter((rule) => rule.enabled === true);
      kept = { version, byTrigger: Map.groupBy(enabled, (rule) => rule.trigger?.type) };
    }
    return kept.byTrigger.get(trigger) ?? [];
  };
}

const isSeeded = ({ store }: App): boolean => store.get('automation_state', 'main')?.engSeeded === true;

function configuredRules(app: App): Rule[] {
  const { engagementRules } = app.loadConfig();
  return Array.isArray(engagementRules) && engagementRules.length ? engagementRules : _engDefaultRules();
}

/** From here on the table is the only authority: rules that the user deletes or switches off stay so. */
export async function seedRules(app: App): Promise<void> {
  if (isSeeded(app)) return;
  const missing = configuredRules(app).filter(({ id }) => id && !app.store.get('automation', id));
  await Promise.all(missing.map((rule) => app.store.put('automation', rule, bySystem)));
  await app.store.put('automation_state', { id: 'main', engSeeded: true }, bySystem);
}

export function _engLoadRules(app: App): Rule[] {
  if (isSeeded(app)) return engagementTriggers.flatMap(app.use(rulesFor));
  return configuredRules(app).filter(({ enabled, trigger }) => enabled && engagementTriggers.includes(trigger?.type ?? ''));
}

/** A rule that a waiting approval names; before the seeding that may be a configured one. */
export function ruleById(app: App, id: string): Rule | undefined {
  return app.store.get('automation', id) ?? (isSeeded(app) ? undefined : configuredRules(app).find((rule) => rule.id === id));
}

/** Whoever switches a rule off also means what it has begun; one that was off already runs by hand alone. */
export function wasStopped(app: App, { id, enabled }: Rule): boolean {
  return enabled === true && !ruleById(app, id)?.enabled;
}

export async function countRun(app: App, { id }: Rule): Promise<void> {
  const runs = (app.store.get('automation', id)?.runs ?? 0) + 1;
  await orLog(app, 'a run was not counted', () => app.store.patch('automation', id, { runs, lastRunAt: nowOf(app) }, bySystem));
}

export async function writeRun(app: App, run: Omit<Run, 'id' | 'at'>): Promise<void> {
  await orLog(app, 'a run was not logged', () => app.store.put('automation_run', { id: newId('run_'), ...run, at: nowOf(app) }, bySystem));
}

export async function _autoLogRun(
  app: App,
  rule: Rule,
  subject: Subject | null,
  event: string,
  results: ActionResult[],
  mode: Run['mode'] = 'auto',
): Promise<void> {
  const about = { entityType: subject?.type ?? '', entityId: subject?.rec.id ?? '', who: subject ? whoIs(subject) : '' };
  await writeRun(app, { ruleId: rule.id, ruleName: rule.name ?? '', event, ...about, results, mode });
  await orLog(app, 'old runs were not cleared', async () => {
    if (app.store.count('automation_run') <= mostRuns) return;
    const oldestFirst = app.store.findLite('automation_run', ['at']).toSorted((a, b) => String(a.at).localeCompare(String(b.at)));
    await Promise.all(oldestFirst.slice(0, -mostRuns).map(({ id }) => app.store.remove('automation_run', id, bySystem)));
  });
}
