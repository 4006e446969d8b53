/** A rule as a model wrote it, in the words that rules have. What nobody understands is refused: such a rule would never act, or on all. */
import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { _oppStageOf, OPP_STAGES } from '#book/deals/shared/stages.ts';
import { columns, customTypes } from '#book/records/server/door.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { singularInSentence } from '#book/records/shared/type-label.ts';
import { readOp } from '#insight/reports/shared/report-values.ts';
import { whyInVain } from '#outreach/automations/server/door.ts';
import { conditionWords, operators } from '#outreach/automations/shared/conditions.ts';
import type { Automations, UnsavedRule } from '#outreach/automations/shared/routes.ts';
import {
  type Action,
  actionParameters,
  actionsOf,
  asksFirst,
  type Condition,
  type Conditions,
  describe,
  faultOf,
  type Trigger,
} from '#outreach/automations/shared/rule.ts';
import { engagementTriggers, recordTypeOf, startWords, triggerTypes } from '#outreach/automations/shared/triggers.ts';
import type { ToolInput } from '../../shared/tool.ts';
import { recordQueries, ToolRefusal } from '../door.ts';
import { fieldFinder } from '../queries/select.ts';
import { _aiResolveByName, listOf, typeIn, typeNamed } from './arguments.ts';
import { storedKeys } from './field-rules.ts';

/** What a rule can point at. */
export type Choices = Partial<Pick<Automations, 'sequences' | 'followups' | 'lists' | 'events' | 'actionTypes'>>;

const lettersOf = (word: string): string =>
  word
    .toLowerCase()
    .replace(/^(deal|opportunity)/, 'opp')
    .replace(/[^a-z]/g, '');

function stageNamed(stage: unknown): string {
  const known = _oppStageOf(stage);
  if (!known) throw new ToolRefusal(`There is no stage "${cellText(stage)}". Use one of: ${OPP_STAGES.join(', ')}.`);
  return known;
}

const aboutOneType = ['record.created', 'field.changed', 'inactive', 'schedule'];
const periods: ReadonlyMap<string, string> = new Map([
  ...['once', 'hourly', 'daily', 'weekly'].map((every) => [every, every] as const),
  ['hour', 'hourly'],
  ['day', 'daily'],
  ['week', 'weekly'],
]);

const settings = ['field', 'to', 'every', 'stage', 'days', 'minutes', 'count', 'zoneKind'];
const numbers = ['days', 'minutes', 'count'];

function readTrigger(app: App, given: unknown, before: Trigger | undefined): Trigger {
  const told: Fields = typeof given === 'string' ? { type: given } : Object(given);
  // Who only says after how many days means the trigger that there is.
  const said: Fields = firstText(told, 'type', 'event') ? told : { ...before, ...told };
  const word = firstText(said, 'type', 'event');
  const type = triggerTypes.find((one) => one === word) ?? triggerTypes.find((one) => lettersOf(one) === lettersOf(word));
  if (!type) throw new ToolRefusal(`There is no trigger "${word}", so nothing was saved. Use one of: ${triggerTypes.join(', ')}.`);
  const entity = firstText(said, 'entity') || typeIn(said as ToolInput);
  if (!entity && aboutOneType.includes(type))
    throw new ToolRefusal('Nothing was saved: say in the trigger’s entity which records it is about, such as contact or opportunity.');
  const trigger: { [setting: string]: unknown } = { type, ...(entity && { entity: typeNamed(app, entity) }) };
  for (const name of settings.filter((one) => cellText(said[one]))) trigger[name] = said[name];
  const stage = said['stage'] || (type === 'opp.stage' && said['to']);
  if (stage) trigger['stage'] = stageNamed(stage);
  for (const name of numbers.filter((one) => one in trigger)) {
    trigger[name] = Number(trigger[name]);
    if (!(Number(trigger[name]) > 0)) throw new ToolRefusal(`Nothing was saved: the trigger’s ${name} must be a number.`);
  }
  const every = firstText(said, 'every').toLowerCase();
  if (every && !periods.has(every))
    throw new ToolRefusal(`Nothing was saved: no rule runs "${every}". Its every is once, hourly, daily or weekly, on no day of choice.`);
  if (every) trigger['every'] = periods.get(every);
  return trigger as unknown as Trigger;
}

/** Tells the stored name of a field; refuses one that no record of the type has. */
async function fieldsOfType(app: App, type: string): Promise<(name: string) => string> {
  const [keyOf, held] = [storedKeys(app, type), await app.use(recordQueries)._queryDiscoverFields(type)];
  const known = [
    ...new Set([
      ...app.use(columns).getEntityAvailableFields(type),
      ...held.map(({ key }) => key),
      'status',
      ...(isAccount(type) ? ['accountOwner'] : []),
    ]),
  ];
  const find = fieldFinder(known, type);
  return (name) => {
    const field = [find(keyOf(name)), find(name), keyOf(name)].find((one) => known.includes(one));
    if (!field)
      throw new ToolRefusal(
        `Nothing was saved: no ${type} has a field "${name}". list_entity_types with entity_type ${type} gives its fields.`,
      );
    return field;
  };
}

type FieldOf = (name: string) => string;

const otherTests: { readonly [op: string]: string } = {
  in: 'eq',
  startswith: 'starts',
  endswith: 'ends',
  notcontains: 'ncontains',
  doesnotcontain: 'ncontains',
};

function readCondition(given: unknown, fieldOf: FieldOf): Condition[] {
  const one: Fields = Object(given);
  const [name, said] = [firstText(one, 'field', 'name'), firstText(one, 'op', 'operator')];
  if (!name) throw new ToolRefusal('Nothing was saved: each condition is {field, op, value}.');
  const field = fieldOf(name);
  const [op, value] = [readOp(said || 'eq'), one['value']];
  const test = otherTests[op] ?? op;
  if (!Object.hasOwn(operators, test))
    throw new ToolRefusal(`Nothing was saved: there is no operator "${said}". Use one of: ${Object.keys(operators).join(', ')}.`);
  const values = Array.isArray(value) ? value : op === 'in' ? cellText(value).split(',') : [value];
  // Whatever it is, it is not one of two values.
  if (values.length > 1 && test !== 'eq') throw new ToolRefusal(`Nothing was saved: give each value of ${name} a condition of its own.`);
  const isStage = field === 'stage' && /^(eq|ne)$/.test(test);
  return values.map((each) => ({
    field,
    op: test,
    ...(each !== undefined && { value: isStage ? stageNamed(each) : cellText(each).trim() }),
  }));
}

function readConditions(given: unknown, fieldOf: FieldOf): Conditions {
  const said: Fields = Array.isArray(given) ? { rules: given } : Object(given);
  const key = ['rules', 'conditions', 'all', 'any'].find((one) => Array.isArray(said[one]));
  if (!key && !said['field'] && Object.keys(said).some((one) => one !== 'match'))
    throw new ToolRefusal('Nothing was saved: conditions are {match: "all" or "any", rules: [{field, op, value}]}.');
  const all = key ? (said[key] as unknown[]) : said['field'] ? [said] : [];
  const read = all.map((one) => readCondition(one, fieldOf));
  const isAny = key === 'any' || /^(any|or)$/i.test(firstText(said, 'match'));
  const hasSeveral = read.some(({ length }) => length > 1);
  if (hasSeveral && read.length > 1 && !isAny)
    throw new ToolRefusal(
      'Nothing was saved: a condition has one value. Only with match "any" can there be one for each of several values.',
    );
  return { match: isAny || hasSeveral ? 'any' : 'all', rules: read.flat() };
}

const otherActions: { readonly [type: string]: string } = { create_task: 'task', add_task: 'task', add_note: 'note' };

/** A model names what an action points at; the rule holds its id, and a stage by its own name. */
function readAction(given: unknown, choices: Choices, fieldOf: FieldOf): Action {
  const { params, parameters, ...own }: Fields = typeof given === 'string' ? { type: given } : Object(given);
  const { sequence, template, list, event, ...rest }: Fields = { ...own, ...Object(params ?? parameters) };
  const word = firstText(rest, 'type');
  const type = otherActions[word] ?? word;
  if (!type || (choices.actionTypes && !choices.actionTypes.includes(type)))
    throw new ToolRefusal(`Nothing was saved: no rule can do "${word}". Use one of: ${choices.actionTypes?.join(', ')}.`);
  const idOf = (
    key: 'sequenceId' | 'followupId' | 'listId' | 'eventId',
    name: unknown,
    rows: Choices['lists'] = [],
    what = key.replace('Id', ''),
  ): object => {
    const wanted = cellText(name ?? rest[key]);
    return wanted ? { [key]: rows.find(({ id }) => id === wanted)?.id ?? _aiResolveByName(rows, wanted, what).id } : {};
  };
  const action: { [parameter: string]: unknown } = {
    ...rest,
    type,
    ...(rest['stage'] ? { stage: stageNamed(rest['stage']) } : {}),
    ...(rest['field'] ? { field: fieldOf(cellText(rest['field'])) } : {}),
    ...idOf('sequenceId', sequence, choices.sequences),
    ...idOf('followupId', template, choices.followups, 'template'),
    ...idOf('listId', list, choices.lists),
    ...idOf('eventId', event, choices.events),
  };
  const strange = Object.keys(action).filter((key) => key !== 'type' && !actionParameters.some((one) => one === key));
  if (strange.length)
    throw new ToolRefusal(`Nothing was saved: ${type} takes no ${strange.join(', ')}. An action has only: ${actionParameters.join(', ')}.`);
  return action as Action;
}

/** The rule with what the arguments change of it, ready to be saved. */
export async function readRule(app: App, rule: UnsavedRule, input: ToolInput, choices: Choices): Promise<UnsavedRule> {
  const { trigger: given, conditions, actions, approve, enabled } = input;
  const trigger = given ? readTrigger(app, given, rule.trigger) : rule.trigger;
  if (!rule.name || !trigger?.type) throw new ToolRefusal('Nothing was saved: an automation needs a name and a trigger with its type.');
  const changed: UnsavedRule = {
    ...rule,
    trigger,
    ...(given && trigger.type === 'schedule' && trigger.entity ? { entityTypes: [trigger.entity] } : {}),
    ...(typeof approve === 'boolean' && { approve }),
    ...(typeof enabled === 'boolean' && { enabled }),
  };
  const fieldOf = await fieldsOfType(app, recordTypeOf(changed));
  if (given && trigger.field) trigger.field = fieldOf(trigger.field);
  if (given && trigger.field === 'stage' && trigger.to) trigger.to = stageNamed(trigger.to);
  if (conditions) changed.conditions = readConditions(conditions, fieldOf);
  if (actions) changed.actions = listOf(actions).map((action) => readAction(action, choices, fieldOf));
  // They look at mails, and at no record.
  if (changed.conditions?.rules?.length && conditions && engagementTriggers.includes(trigger.type))
    throw new ToolRefusal(`Nothing was saved: a rule on opens, clicks and replies acts for everybody, and has no conditions.`);
  const fault = faultOf(changed) || whyInVain(app, changed);
  if (fault) throw new ToolRefusal(`Nothing was saved: ${fault}`);
  return changed;
}

/** When a rule acts, and what it does, as the user is told. */
export function wordsOf(app: App, rule: UnsavedRule, choices: Choices): string {
  const kindOf = (type: string): string => singularInSentence(type, app.use(customTypes).all().get(type));
  const pointedAt = [choices.sequences, choices.followups, choices.lists, choices.events].flatMap((rows) => rows ?? []);
  const deeds = actionsOf(rule).map((action) => {
    const ids = [action.sequenceId, action.followupId, action.listId, action.eventId];
    const value = action.type === 'set_field' ? `${action.field} to ${action.value ?? ''}` : '';
    return `${describe(action, rule)}${phrase(' ', value)}${phrase(' “', pointedAt.find(({ id }) => ids.includes(id))?.name, '”')}`;
  });
  const { match, rules = [] } = rule.conditions ?? {};
  const only = rules.map(conditionWords).join(match === 'any' ? ' or ' : ' and ');
  const asks = asksFirst(rule) ? ' It asks first each time.' : '';
  return `${startWords(rule, kindOf)}${phrase(', if ', only)}: ${deeds.join(', ') || 'only log it'}.${asks}`;
}
