import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { newId, type Table } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import { allLists } from '#book/lists/shared/list-routes.ts';
import { columns, customTypes } from '#book/records/server/door.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { pluralLabel, singularLabel } from '#book/records/shared/type-label.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { type InvitableEvent, invitableEvents } from '#outreach/sequences/shared/invitable-events.ts';
import { orgRoster } from '#team/organization/shared/routes.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import {
  automations,
  clearHot,
  dismissSignal,
  engagementSignals,
  hotList,
  saveRule,
  waitingCount,
  type Automations,
  type HotPerson,
  type Named,
  type Simulation,
  type UnsavedRule,
} from '../shared/routes.ts';
import { templateField } from '../shared/field-changes.ts';
import { actionParameters, faultOf, type Action, type Rule } from '../shared/rule.ts';
import { recordTypeOf } from '../shared/triggers.ts';
import { settle, settleAll } from './approvals.ts';
import { runScheduled } from './clock.ts';
import type { EngagementRow } from './door.ts';
import { dryRun } from './dry-run.ts';
import { _engRulesEval } from './engagement-rules.ts';
import { ruleActionsOf } from './engine.ts';
import { waitingApprovals } from './pending-views.ts';
import { bySystem, nowOf, seedRules } from './rule-book.ts';
import { whyInVain } from './whom.ts';

const mostSignals = 50;
const builtInKinds = ['lead', 'contact', 'company', 'opportunity'];

const text = z.string().optional();
// A model may write a number where a text belongs, and the other way round.
const words = z.union([z.string(), z.number(), z.boolean()]).transform(String).optional();
const number = z.coerce.number().optional();
const flag = z.boolean().optional();
const texts = z.array(z.string()).optional();
const ruleShape = z.looseObject({
  id: text,
  name: text,
  enabled: flag,
  draft: flag,
  approve: flag,
  companyDomainOnly: flag,
  trigger: z.looseObject({
    type: z.string(),
    entity: text,
    field: text,
    to: words,
    stage: text,
    days: number,
    minutes: number,
    count: number,
  }),
  conditions: z.looseObject({ rules: z.array(z.looseObject({ field: text, op: text })).optional() }).optional(),
  actions: z
    .array(z.union([z.string(), z.looseObject({ type: z.string(), ...Object.fromEntries(actionParameters.map((name) => [name, words])) })]))
    .optional(),
  entityTypes: texts,
  sources: texts,
  minScore: number,
  maxPerRun: number,
}) as z.ZodType<UnsavedRule>;

const answered = { dismiss: flag, reason: text, dismissReason: text, reasonNote: text };
const operation = z.discriminatedUnion('op', [
  z.object({ op: z.literal('save'), rule: ruleShape }),
  z.object({ op: z.enum(['toggle', 'delete', 'test', 'run']), id: z.string(), enabled: flag }),
  z.object({ op: z.literal('pending'), id: z.string(), ...answered }),
  z.object({ op: z.literal('pendingAll'), ids: z.array(z.string()).max(10_000), ...answered }),
  z.object({ op: z.literal('engsim'), contactId: text, email: text, opens: number, clicks: number, reply: flag }),
]);
const anyOperation: Route<z.infer<typeof operation>, { ok: true }> = { method: saveRule.method, path: saveRule.path };

function kindsOf(app: App): Automations['kinds'] {
  const defined = app.use(customTypes).all();
  const kindOf = (type: string): Automations['kinds'][number] => ({
    type,
    label: pluralLabel(type, defined.get(type)),
    labelSingular: singularLabel(type, defined.get(type)),
  });
  const own = [...defined.keys()].filter((type) => !builtInKinds.includes(type)).map(kindOf);
  return [...builtInKinds.map(kindOf), ...own.toSorted((a, b) => a.label.localeCompare(b.label))];
}

/** The user's colleagues, and those who were given a task before. */
async function assignees({ store, api }: App): Promise<Named[]> {
  const roster = await api(orgRoster, {});
  const names = new Set(roster.ok ? roster.people.flatMap(({ name, isSelf }) => (isSelf ? [] : name || [])) : []);
  await eachInSteps(await store.findLiteSoon('activity', ['assignee']), ({ assignee }) => void (assignee && names.add(String(assignee))));
  return [...names].toSorted().map((name) => ({ id: name, name }));
}

/** What is held each month has one name: the day tells which. */
function namedApart(events: readonly InvitableEvent[]): Named[] {
  const times = Map.groupBy(events, ({ name }) => name);
  return events.map(({ id, name, date }) => ({ id, name: times.get(name)!.length > 1 && date ? `${name} · ${nearDay(date)}` : name }));
}

async function overview(app: App): Promise<Automations> {
  const { store } = app;
  await seedRules(app);
  const named = (table: Table): Named[] => store.findLite(table, ['name']).map(({ id, name }) => ({ id, name: String(name || id) }));
  const [lists, events] = await Promise.all([app.api(allLists, {}), app.api(invitableEvents, {})]);
  const newestFirst = (a: { at?: string }, b: { at?: string }): number => (b.at ?? '').localeCompare(a.at ?? '');
  return {
    ok: true,
    rules: store.getAll('automation'),
    sequences: named('sequence'),
    followups: named('followup'),
    lists: lists.ok ? lists.lists.map(({ id, name }) => ({ id, name })) : [],
    events: events.ok ? namedApart(events.events) : [],
    people: await assignees(app),
    actionTypes: [...ruleActionsOf(app).keys(), 'find_duplicates'],
    kinds: kindsOf(app),
    pending: (await waitingApprovals(app)).toSorted(newestFirst),
    runs: store.getAll('automation_run').toSorted(newestFirst),
    builtIn: app.gather('behaviours').flatMap((list) => list(app)),
  };
}

/** People type what a column is headed with; a rule keeps the field's own name, or it would find nothing under it. */
function withFieldNames({ use }: App, rule: UnsavedRule): UnsavedRule {
  const type = recordTypeOf(rule);
  const fields = use(columns).getEntityAvailableFields(type);
  const headed = [...fields.map((key) => ({ key, label: labelOf(key) })), ...use(columns).loadEntityColumnConfig(type).columns];
  const keys = new Map(headed.map(({ key, label }) => [comparable(label), key]));
  const keyOf = (field: string): string => (fields.includes(field) ? field : (keys.get(comparable(field)) ?? field));
  const named = <Of extends { field?: string | undefined }>(one: Of): Of => (one.field ? { ...one, field: keyOf(one.field) } : one);
  const builtFrom = (action: Action): Action =>
    action.transform === 'template' && action.value
      ? { ...action, value: action.value.replace(templateField, (_, field: string, more = '') => `{${keyOf(field)}${more}}`) }
      : action;
  return {
    ...rule,
    ...(rule.trigger && { trigger: named(rule.trigger) }),
    ...(rule.conditions && { conditions: { ...rule.conditions, rules: rule.conditions.rules?.map(named) ?? [] } }),
    ...(rule.actions && { actions: rule.actions.map((action) => (typeof action === 'string' ? action : builtFrom(named(action)))) }),
  };
}

/** The counters are the engine's: a copy that was open in a builder meanwhile does not set them back. */
async function save(app: App, typed: UnsavedRule): Promise<{ ok: true; rule: Rule } | Reply> {
  const rule = withFieldNames(app, typed);
  const fault = (rule.draft ? '' : faultOf(rule)) || whyInVain(app, rule);
  if (fault) return refuse(400, fault);
  await seedRules(app);
  const id = rule.id || newId('rule_', 6);
  const { runs, lastRunAt } = app.store.get('automation', id) ?? {};
  return { ok: true, rule: await app.store.put('automation', { enabled: !rule.draft, ...rule, id, runs, lastRunAt }) };
}

async function remove({ store }: App, id: string): Promise<{ ok: true }> {
  await store.remove('automation', id);
  for (const row of await store.find('automation_pending', { status: 'pending', ruleId: id }))
    // Two records that are one stay so, whichever rule found them.
    if (row.kind !== 'merge') await store.patch('automation_pending', row.id, { status: 'expired' }, bySystem);
  await eachInSteps(await store.find('automation_mark', { ruleId: id }), (mark) => store.remove('automation_mark', mark.id, bySystem));
  return { ok: true };
}

async function simulate(
  app: App,
  { contactId = '', email, opens = 0, clicks = 0, reply }: Simulation,
): Promise<{ ok: true; fired: string[] }> {
  const toKey = (email || app.store.get('contact', contactId)?.email || '').toLowerCase();
  const sent = { contactId, toKey, subject: 'A simulated send', openCount: opens, clickCount: clicks };
  const row: EngagementRow = { id: newId('sim_'), ...sent, _isReply: reply === true, _engsim: true };
  await _engRulesEval(app, [row]);
  return { ok: true, fired: row.firedRules ?? [] };
}

async function operate(asked: z.infer<typeof operation>, app: App): Promise<{ ok: true } | Reply> {
  if (asked.op === 'save') return save(app, asked.rule);
  if (asked.op === 'engsim') return simulate(app, asked);
  if (asked.op === 'pending') {
    const settled = await settle(app, asked);
    return settled.ok ? settled : refuse(409, settled.error);
  }
  if (asked.op === 'pendingAll') return settleAll(app, asked);
  const rule = app.store.get('automation', asked.id);
  if (!rule) return refuse(404, 'That automation is not on file any more.');
  if (asked.op === 'delete') return remove(app, rule.id);
  if (asked.op === 'test') return dryRun(app, rule);
  if (asked.op === 'run')
    return rule.trigger?.type === 'schedule' ? runScheduled(app, rule) : refuse(400, 'Only a scheduled automation can be run by hand.');
  const switched = { enabled: asked.enabled ?? !rule.enabled };
  await app.store.patch('automation', rule.id, { ...switched, draft: undefined });
  return { ok: true, ...switched };
}

/** Those who are marked as hot. The home page and the brief ask on each visit, and nearly nobody of a large book is: an index knows them. */
function markedHot(app: App, type: HotPerson['type']): { id: string; companyId: unknown }[] {
  app.store.ensureTable(type);
  const marked = app.store.rawAll<{ id: string }>(`SELECT id FROM "${type}" WHERE ${indexedValue('hot')} <> 0`).map(({ id }) => id);
  const isOwn = ownOnes(app);
  // Who writes to a colleague's people is the colleague.
  return app.store
    .findLiteIds(type, ['hot', 'companyId', 'syncedFromInstall'], marked)
    .filter((row) => isOwn(row) && row['hot'] && row['hot'] !== 'false')
    .map(({ id, companyId }) => ({ id, companyId }));
}

async function hotPeople(app: App, type: HotPerson['type']): Promise<HotPerson[]> {
  const { store, use } = app;
  // A shop that writes to the user is nobody to sell to.
  const ids = (await use(wall)._wallFilter(type, markedHot(app, type))).map(({ id }) => id);
  // Nor is who asked for no mail, or has left.
  const people = store.findLeanIds(type, ids).filter((person) => !_doNotContact(person));
  return people.map((person) => ({
    type,
    id: person.id,
    name: displayName(type, person),
    email: firstText(person, 'email'),
    company: firstText(person, 'company'),
    hotAt: person.hotAt ?? '',
    hotReason: person.hotReason ?? '',
  }));
}

export const answerRules: Answered[] = [
  answer(automations, {}, (_, app) => overview(app)),
  answer(anyOperation, operation, operate),
  answer(waitingCount, {}, async (_, { store }) => ({
    ok: true,
    pending: (await store.find('automation_pending', { status: 'pending' })).length,
  })),
  answer(engagementSignals, {}, async (_, { store, use }) => {
    const all = await use(wall).ofWork('engagement_signal', await store.findLiteSoon('engagement_signal', ['dismissed']));
    const latest: string[] = [];
    await eachInSteps(all.toReversed(), ({ id, dismissed }) => (dismissed ? latest.length : latest.push(id)) < mostSignals);
    return { ok: true, signals: store.findLeanIds('engagement_signal', latest).toReversed() };
  }),
  answer(dismissSignal, { id: z.string() }, async ({ id }, app) => {
    await app.store.patch('engagement_signal', id, { dismissed: true, dismissedAt: nowOf(app) });
    return { ok: true };
  }),
  answer(hotList, {}, async (_, app) => {
    const hot = [...(await hotPeople(app, 'contact')), ...(await hotPeople(app, 'lead'))];
    return { ok: true, hot: hot.toSorted((a, b) => b.hotAt.localeCompare(a.hotAt)) };
  }),
  answer(clearHot, { type: z.enum(['contact', 'lead']), id: z.string() }, async ({ type, id }, { store }) => {
    await store.patch(type, id, { hot: false, hotAt: undefined, hotReason: undefined });
    return { ok: true };
  }),
];
