/** Rules that scan the book for duplicates, and merge them or ask. */
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId, tableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Approval } from '#ai/agents/shared/proposal.ts';
import { otherSpelling } from '#book/companies/shared/company-name.ts';
import { dupes, dupesMerge, type DuplicateGroup } from '#book/records/shared/duplicates.ts';
import { wall } from '#mail/filing/server/door.ts';
import { identityOf, isHardEvidence, mergeOf, type PendingMerge } from '../shared/pending-stale.ts';
import type { Settled, Swept } from '../shared/routes.ts';
import { asksFirst, isDuplicateSweep, type Rule } from '../shared/rule.ts';
import { isDue, sweeping } from './clock.ts';
import type { DuplicateSweeps } from './door.ts';
import { bySystem, countRun, nowOf, orLog, writeRun } from './rule-book.ts';

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    /** A group of records that the user said are different. */
    merge_rejection: BaseRecord & { key: string; reason: string };
  }
}

const mostPerPass = 25;
const nameOf = (name: string | undefined): string => name || 'Find duplicates';
const rejectionId = (key: string): string => createHash('sha256').update(key).digest('hex').slice(0, 32);

type Merged = NonNullable<Settled['merged']> & { keepId: string };

async function mergeGroup(app: App, { type, keepId, mergeIds, names, reason }: PendingMerge, via: string): Promise<Merged> {
  const { errors, merged } = await askSelf(app, dupesMerge, { type: tableName(type), keepId, mergeIds, via, reason });
  // The duplicates stay on file then, and a later merge finishes this one.
  if (errors.length) throw new Error(errors[0]);
  return { type, keepId, keptName: names[0] || keepId, mergedNames: names.slice(1), count: merged };
}

function mergeFor(type: string, { key, reason, suggestId, records }: DuplicateGroup): PendingMerge {
  const keeperFirst = records.toSorted((a, b) => Number(b.id === suggestId) - Number(a.id === suggestId));
  const mergeIds = keeperFirst.slice(1).map(({ id }) => id);
  return { type, keepId: suggestId, mergeIds, names: keeperFirst.map(({ name }) => name), reason, key: `${type}:${key}` };
}

/** "Harlow" may be "Harlow Foods"; two offices of a chain, "Harlow North" and "Harlow South", mostly share a website. */
function mayBeOneFirm(names: readonly string[]): boolean {
  const [shortest = [], ...others] = names.map((name) => otherSpelling(name).split(' ')).sort((a, b) => a.length - b.length);
  return others.every((words) => shortest.every((word) => words.includes(word)));
}

/**
 * A group may also hold a record that only shares its name with the others: all must share the evidence. Nor does a rule
 * decide that somebody of the user's own life is the customer of that name.
 */
function isCertain(type: string, { reason, records }: DuplicateGroup, isErrand: (record: { id: string }) => boolean): boolean {
  const told = new Set(records.map((record) => `${isErrand({ id: record.id })} ${identityOf(type, record)}`));
  const namesAgree = type !== 'company' || mayBeOneFirm(records.map(({ name }) => name));
  return isHardEvidence(type, reason) && told.size === 1 && namesAgree;
}

interface Outcome extends Swept {
  merged: (Merged & { reason: string })[];
  queued: { names: string[]; reason: string }[];
  skipped: { why: string }[];
}

async function sweepDuplicates(app: App, rule: Rule, dry: boolean, outcome: Outcome): Promise<void> {
  const { store } = app;
  const waiting = new Set((await store.find('automation_pending', { status: 'pending', kind: 'merge' })).map((row) => mergeOf(row).key));
  const isErrand = await app.use(wall).errands();
  for (const type of rule.entityTypes?.length ? rule.entityTypes : ['company', 'contact']) {
    for (const group of (await askSelf(app, dupes, { type: tableName(type) })).groups) {
      const merge = mergeFor(type, group);
      const { keepId, mergeIds, names, reason, key } = merge;
      if (waiting.has(key) || store.get('merge_rejection', rejectionId(key))) continue;
      if (outcome.merged.length + outcome.queued.length >= (rule.maxPerRun || mostPerPass))
        return void outcome.skipped.push({ why: 'cap reached: the next pass takes the rest' });
      if (asksFirst(rule) || !isCertain(type, group, isErrand)) {
        const askedBecause = asksFirst(rule)
          ? 'this automation asks before merging'
          : 'the evidence is not hard enough to merge without asking';
        const row = { kind: 'merge', ruleId: rule.id, ruleName: nameOf(rule.name), entityType: type, who: names[0] ?? '', askedBecause };
        if (!dry)
          await store.put(
            'automation_pending',
            { id: newId('pend_', 8), ...row, payload: { ...merge }, status: 'pending', at: nowOf(app) },
            bySystem,
          );
        outcome.queued.push({ names, reason });
      } else if (dry)
        outcome.merged.push({ keepId, keptName: names[0] ?? '', mergedNames: names.slice(1), count: mergeIds.length, reason });
      else
        await mergeGroup(app, merge, `the automation “${nameOf(rule.name)}” (ran automatically)`).then(
          (merged) => outcome.merged.push({ ...merged, reason }),
          (failure) => outcome.skipped.push({ why: reasonOf(failure) }),
        );
    }
  }
}

async function logSweep(app: App, rule: Rule, { merged, queued, skipped }: Outcome): Promise<void> {
  const notes = [
    ...merged.map(({ count, keptName, reason }) => `merged ${count} into ${keptName} (${reason})`),
    ...queued.map(({ names, reason }) => `asked about ${names.join(' / ')} (${reason})`),
  ];
  // A daily rule on a tidy book must not fill the log.
  if (!notes.length) return;
  const summary = { merged: merged.length, queued: queued.length, skipped: skipped.length };
  const results = notes.map((note) => ({ type: 'merge', ok: true, note }));
  await writeRun(app, {
    ruleId: rule.id,
    ruleName: nameOf(rule.name),
    event: 'duplicates.found',
    kind: 'merge',
    results,
    summary,
    mode: 'sweep',
  });
  app.log(`[sweep] ${rule.name || rule.id}: merged ${merged.length}, asked about ${queued.length}, skipped ${skipped.length}`);
}

async function run(app: App, rule: Rule, dry: boolean): Promise<Outcome> {
  const outcome: Outcome = { merged: [], queued: [], skipped: [] };
  const sweep = (): Promise<unknown> =>
    sweepDuplicates(app, rule, dry, outcome).catch((failure) => outcome.skipped.push({ why: reasonOf(failure) }));
  if (dry) return sweep().then(() => outcome);
  const underWay = app.use(sweeping);
  if (underWay.has(rule.id)) throw new Refusal('That automation is running already.');
  underWay.add(rule.id);
  await sweep();
  underWay.delete(rule.id);
  // Also after a failure, so that a broken scan waits for its next turn.
  await countRun(app, rule);
  await logSweep(app, rule, outcome);
  return outcome;
}

/** The user says that these records are different: no sweep asks about them again. */
function rememberRejection({ store }: App, key: string, reason: string): Promise<unknown> {
  return store.put('merge_rejection', { id: rejectionId(key), key, reason }, bySystem);
}

async function approvePending(app: App, row: Approval, approve: boolean): Promise<(Settled & { rejected?: true }) | Refused> {
  const merge = mergeOf(row);
  const { type, keepId, mergeIds, key } = merge;
  if (!approve) {
    if (key) await rememberRejection(app, key, 'you rejected this merge');
    return { ok: true, rejected: true };
  }
  if (!type || !keepId || !mergeIds.length) return { ok: false, error: 'this pending merge is missing its records' };
  return mergeGroup(app, merge, `the automation “${nameOf(row.ruleName)}” (you approved it)`).then(
    (merged) => ({ ok: true, merged }),
    (failure) => ({ ok: false, error: reasonOf(failure) || 'merge failed' }),
  );
}

export function makeDuplicateSweeps(app: App): DuplicateSweeps {
  return { run: (rule, { dry }) => run(app, rule, dry), approvePending: (row, approve) => approvePending(app, row, approve) };
}

export async function sweepTick(app: App): Promise<void> {
  if (app.config.isLocked()) return;
  const due = app.store.getAll('automation').filter((rule) => isDuplicateSweep(rule) && isDue(rule, app.now()));
  for (const rule of due) await orLog(app, `“${rule.name}” failed`, () => run(app, rule, false));
}
