import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { isTableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { _autoDomainOk, conditionsIn, conditionWords } from '../shared/conditions.ts';
import type { DryRun } from '../shared/routes.ts';
import { _isFieldSweepRule, actionsOf, asksFirst, describe, isDuplicateSweep, type Rule } from '../shared/rule.ts';
import { engagementTriggers, recordTypeOf } from '../shared/triggers.ts';
import { inNeed, lapseReader, lapseTriggers, mostADay } from './clock.ts';
import { duplicateSweeps, type Subject } from './door.ts';
import { _engScopeOk } from './engagement-rules.ts';
import { gatesOf } from './engine.ts';
import { mostPerRun, sweepChanges } from './field-sweep.ts';
import { filled, whoIs } from './rule-book.ts';

async function trySweep(app: App, rule: Rule): Promise<Partial<DryRun>> {
  if (_isFieldSweepRule(rule)) return { count: (await sweepChanges(app, rule)).length };
  if (isDuplicateSweep(rule)) {
    const swept = await app.use(duplicateSweeps).run(rule, { dry: true });
    if (!swept) return { count: 0, note: 'This computer can’t scan for duplicates on a schedule.' };
    const { merged = [], queued = [] } = swept;
    return { count: merged.length + queued.length, wouldMerge: merged, wouldAsk: queued };
  }
  let count = 0;
  for await (const _ of inNeed(app, rule)) if (++count >= mostPerRun(rule)) break;
  return { count };
}

async function newestOf({ store }: App, type: string): Promise<Subject | null> {
  if (!isTableName(type)) return null;
  let newest = { id: '', at: '' };
  await eachInSteps(await store.findLiteSoon(type, ['createdAt']), ({ id, createdAt }) => {
    if (String(createdAt ?? '') >= newest.at) newest = { id, at: String(createdAt ?? '') };
  });
  const rec = store.get(type, newest.id);
  return rec && { type, rec };
}

async function judge(app: App, rule: Rule, sample: Subject): Promise<Pick<DryRun, 'gates' | 'wouldRun'>> {
  if (engagementTriggers.includes(rule.trigger?.type ?? '')) {
    const pass = await _engScopeOk(app, rule, sample);
    return {
      wouldRun: pass,
      gates: rule.entityTypes?.length || rule.sources?.length || rule.minScore ? [{ pass, label: 'within its scope' }] : [],
    };
  }
  const domain = rule.companyDomainOnly ? [{ pass: _autoDomainOk(sample), label: 'company-owned domain' }] : [];
  const passes = async (gated: Rule): Promise<boolean> => (await gatesOf(app, gated, sample.type))(sample);
  const own = conditionsIn(rule.conditions).map(async (one) => ({
    pass: await passes({ id: rule.id, conditions: { rules: [one] } }),
    label: conditionWords(one),
  }));
  return { wouldRun: await passes(rule), gates: [...domain, ...(await Promise.all(own))] };
}

/** A rule on silence or late tasks is tried on those that have lasted long enough by now: these it begins with. */
async function tryLapses(app: App, rule: Rule): Promise<{ sample?: Subject; words: string }> {
  const passes = await gatesOf(app, rule, recordTypeOf(rule));
  const isForAll = !rule.companyDomainOnly && !conditionsIn(rule.conditions).length;
  let sample: Subject | undefined;
  let count = 0;
  for (const { subject } of await lapseReader(app)(rule)) {
    await pause();
    // In a large book most people are silent: without a condition there is no need to read each of them.
    const about = sample && isForAll ? sample : subject();
    if (!about || !passes(about)) continue;
    sample ??= about;
    count += 1;
  }
  if (!sample) return { words: 'That is true of nobody yet. It acts when it is.' };
  const pace = count > mostADay ? `: it begins with the latest, ${mostADay} a day` : '';
  return { sample, words: `That is true of ${count} by now${pace}. Nothing was changed.` };
}

/** What a rule would do: a sweep over the book as it is, any other for the newest record of its type. */
export async function dryRun(app: App, rule: Rule): Promise<DryRun> {
  const actionsFor = (subject: Subject | null): string[] => actionsOf(rule).map((action) => filled(describe(action, rule), subject));
  if (rule.trigger?.type === 'schedule')
    return { ok: true, sweep: true, askFirst: asksFirst(rule), actions: actionsFor(null), ...(await trySweep(app, rule)) };
  const type = recordTypeOf(rule);
  if (lapseTriggers.includes(rule.trigger?.type ?? '')) {
    const { sample, words } = await tryLapses(app, rule);
    if (!sample) return { ok: true, note: words };
    return {
      ok: true,
      sample: { who: whoIs(sample), type },
      actions: actionsFor(sample),
      sampleNote: words,
      ...(await judge(app, rule, sample)),
    };
  }
  const kind = singularLabel(type, app.use(customTypes).all().get(type)).toLowerCase();
  const sample = await newestOf(app, type);
  if (!sample) return { ok: true, note: `There is no ${kind} to try it on yet.` };
  const sampleNote = `Tried on your newest ${kind}. Nothing was changed.`;
  return { ok: true, sample: { who: whoIs(sample), type }, actions: actionsFor(sample), sampleNote, ...(await judge(app, rule, sample)) };
}
