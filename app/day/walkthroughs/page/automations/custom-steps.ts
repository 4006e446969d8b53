/** The three steps in which the user builds a rule of their own. */
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { type Choice, field, iconButton, select } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { displayText } from '#outreach/automations/shared/conditions.ts';
import type { Named } from '#outreach/automations/shared/routes.ts';
import type { Action, ActionParameter, Condition, Trigger } from '#outreach/automations/shared/rule.ts';
import { engagementTriggers } from '#outreach/automations/shared/triggers.ts';
import { _zvsWizKit as kit } from '../kit.ts';
import { allStages, kindOf, startOf } from './custom-rule.ts';
import { type AutoState, summaryOf } from './state.ts';
import { personChoices } from './steps.ts';

type Options = AutoState['o'];
type Setting = keyof Trigger & string;

const fieldList = 'zvsAwFields';
const choice = ([value, label]: [string, string]): Choice => ({ value, label });
const often: Choice[] = (
  [
    ['once', 'Once, now'],
    ['hourly', 'Every hour'],
    ['daily', 'Every day'],
    ['weekly', 'Every week'],
  ] as [string, string][]
).map(choice);

/** The fields of the record type that the rule is about, for the boxes that take a field's name. */
function fieldNames({ fields, custom }: Options): Html {
  const names = fields.get(kindOf(custom.trigger)) ?? [];
  return html`<datalist id="${fieldList}">${names.map((name) => html`<option value="${name}">${labelOf(name)}</option>`)}</datalist>`;
}

function settings({ custom: { trigger }, lists }: Options): Html[] {
  const { type, entity = '' } = trigger;
  const pick = (key: Setting, label: string, choices: (Choice | string)[]): Html =>
    select({ label, value: String(trigger[key] ?? ''), choices, change: call('_zvsAwTrigSet', key, value, true) });
  const typed = (key: Setting, label: string, more: object = {}): Html =>
    field({ label, value: trigger[key], input: call('_zvsAwTrigSet', key, value, false), ...more });
  const number = (key: Setting, label: string): Html => typed(key, label, { type: 'number', more: { min: 0 } });
  const kinds = lists.kinds.map((kind) => ({ value: kind.type, label: kind.label }));
  const known = kinds.some((one) => one.value === entity) || !entity ? kinds : [...kinds, { value: entity, label: entity }];
  const which = (label: string): Html => pick('entity', label, known);
  switch (type) {
    case 'record.created':
      return [which('Which kind of record')];
    case 'inactive':
      return [which('Which kind of record'), number('days', 'No touch for how many days')];
    case 'field.changed':
      return [
        which('Which kind of record'),
        typed('field', 'Which field', { more: { list: fieldList, placeholder: 'e.g. status' } }),
        typed('to', 'Becomes (blank = any change)', { more: { placeholder: 'any value' } }),
      ];
    case 'schedule':
      return [which('Over every'), pick('every', 'How often', often)];
    case 'opp.stage':
      return [pick('stage', 'Which stage', [{ value: '', label: 'Pick a stage…' }, ...allStages])];
    case 'task.overdue':
      return [number('days', 'Overdue by how many days')];
    case 'zone.expiring':
      return [number('days', 'Expires within how many days')];
    case 'opened_multi':
      return [number('count', 'How many opens')];
    case 'zone.dwell':
      return [number('minutes', 'How many minutes')];
    default:
      return [];
  }
}

export function triggerStep({ o }: AutoState): Html {
  const { trigger } = o.custom;
  const zones = (type: string): boolean => o.gates['zones'] === true || trigger.type.startsWith('zone.') || !type.startsWith('zone.');
  const families = on._autoWords.families.map(({ label, triggers }) => {
    const chips = triggers
      .filter((type) => zones(type) && (type === trigger.type || on._autoWords.canHappen(type)))
      .map((type) =>
        kit.chip(on._autoTrigLabel(type === trigger.type ? trigger : startOf(type)), call('_zvsAwTrig', type), type === trigger.type),
      );
    return chips.length > 0 && html`<h3 class="wiz-group">${label}</h3><div class="wiz-chips">${chips}</div>`;
  });
  const own = settings(o);
  return html`${families}${own.length > 0 && html`<div class="wiz-block">${own}</div>`}${fieldNames(o)}`;
}

function conditionRow({ field: name = '', op = 'eq', value: wanted }: Condition, at: number): Html {
  const set = (key: 'field' | 'op' | 'value', redraw: boolean): ReturnType<typeof call> => call('_zvsAwCond', at, key, value, redraw);
  const operators = Object.entries(on._autoWords.operators).map(choice);
  const shown = op === 'nempty' ? 'nonempty' : op;
  const hasValue = shown !== 'empty' && shown !== 'nonempty';
  return html`<div class="wiz-condition">
    ${field({ label: 'Field', bare: true, value: name, input: set('field', false), more: { list: fieldList, placeholder: 'field' } })}
    ${select({ label: 'Test', bare: true, value: shown, choices: operators, change: set('op', true) })}
    ${hasValue ? field({ label: 'Value', bare: true, value: displayText(wanted), input: set('value', false), more: { placeholder: 'value' } }) : html`<span></span>`}
    ${iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_zvsAwCondDel', at) })}
  </div>`;
}

export function recordsStep({ o }: AutoState): Html {
  const { trigger, match, conditions } = o.custom;
  if (engagementTriggers.includes(trigger.type)) {
    const rules = kit.chip('Engagement rules that fit you', call('_zvsAwHotRules'));
    return html`${kit.help('Opens, clicks and replies count for everyone you write to, whatever their record says.')}
      <p class="hint wiz-beside">Who never counts, such as colleagues and partners, is said once for all of them: ${rules}</p>`;
  }
  const matches =
    conditions.length > 1 &&
    html`<p class="wiz-chips">Match ${kit.chip('all of these', call('_zvsAwMatch', 'all'), match !== 'any')}${kit.chip('any of these', call('_zvsAwMatch', 'any'), match === 'any')}</p>`;
  return html`${kit.help(`It looks at the ${on._autoWords.kindOf(kindOf(trigger))} each time. Leave this empty to act on every one.`)}${matches}
    ${conditions.map(conditionRow)}<div class="wiz-chips">${kit.chip('+ Only if…', call('_zvsAwCondAdd'))}</div>${fieldNames(o)}`;
}

/** Whether the walkthrough has a use for this action here; one that the rule has already is always shown. */
function isOffered(type: string, { gates, lists, custom }: Options): boolean {
  if (type === 'share_zone') return gates['zones'] === true;
  if (type === 'add_to_event') return lists.events.length > 0;
  if (type === 'move_stage') return kindOf(custom.trigger) === 'opportunity';
  return type !== 'find_duplicates' || custom.trigger.type === 'schedule';
}

function parameter(name: ActionParameter, action: Action, at: number, { lists, custom }: Options): Html | '' {
  const given = action[name] ?? '';
  const typed = (label: string, more: Record<string, unknown> = {}): Html =>
    field({ label, value: given, input: call('_zvsAwActSet', at, name, value, false), more });
  const pick = (label: string, choices: (Choice | string)[]): Html =>
    select({ label, value: given, choices, change: call('_zvsAwActSet', at, name, value, true) });
  const named = (label: string, rows: readonly Named[]): Html =>
    pick(label, [{ value: '', label: 'Pick one…' }, ...rows.map(({ id, name: called }) => ({ value: id, label: called }))]);
  const { transform = 'set' } = action;
  switch (name) {
    case 'subject':
      return typed('What to do', { placeholder: 'Follow up: {name}' });
    case 'assignee':
      return pick('Who gets the task', personChoices({ lists } as Options));
    case 'sequenceId':
      return named('Sequence', lists.sequences);
    case 'followupId':
      return named('Template (a real send)', lists.followups);
    case 'listId':
      return named('List', lists.lists);
    case 'eventId':
      return named('Event', lists.events);
    case 'field':
      return typed('Field', { list: fieldList, placeholder: 'field' });
    case 'transform':
      return pick('How', Object.entries(on._autoWords.transforms).map(choice));
    case 'value':
      return transform === 'replace' || transform === 'guess_email' ? '' : typed('Value');
    case 'from':
      return transform === 'replace' ? typed('Find') : '';
    case 'to':
      return transform === 'replace' ? typed('Replace with') : '';
    case 'stage':
      return pick('Stage', [{ value: '', label: 'Pick a stage…' }, ...allStages]);
    case 'prompt':
      return typed('What to ask the AI', { placeholder: `Say what matters about this ${kindOf(custom.trigger)}` });
    case 'url':
      return typed('Address', { placeholder: 'https://' });
    case 'text':
      return typed('Text', { placeholder: 'May hold {name} and {headlines}' });
  }
}

export function actionsStep({ o }: AutoState): Html {
  const { actions, approve, name } = o.custom;
  const has = (type: string): boolean => actions.some((action) => action.type === type);
  const { wordsFor, actionLabel } = on._autoWords;
  const chips = o.lists.actionTypes
    .filter((type) => has(type) || isOffered(type, o))
    .map((type) => kit.chip(`${has(type) ? '✓ ' : ''}${capital(wordsFor(type).label)}`, call('_zvsAwAct', type), has(type)));
  const blocks = actions.map((action, at) => {
    const isKnown = o.lists.actionTypes.includes(action.type);
    const controls = isKnown ? (wordsFor(action.type).takes ?? []).map((one) => parameter(one, action, at, o)) : kit.help('kept as it is');
    return html`<section class="wiz-block"><b>${capital(actionLabel(action))}</b>${controls}</section>`;
  });
  const draft = { trigger: o.custom.trigger, actions };
  return html`<div class="wiz-chips">${chips}</div>${blocks}${fieldNames(o)}
    <div class="wiz-block">
      ${kit.lbl('Ask me first?')}
      <div class="wiz-chips">${kit.chip('Just do it', call('_zvsAwApprove', false), !approve)}${kit.chip('Ask me first', call('_zvsAwApprove', true), approve)}</div>
      ${kit.help(approve ? 'Each match waits in Automations until you press Run.' : 'It acts the moment it matches.')}
      ${field({ label: 'Its name', value: name, input: call('_zvsAwName', value), more: { placeholder: summaryOf(draft) } })}
    </div>`;
}
