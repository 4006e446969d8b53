/** A rule in words and as a picture, the same in the list and in the builder. */
import { html, type Html } from '#core/page/html.ts';
import { type Choice, icon, type IconKey } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { phrase } from '#core/shared/phrase.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { pluralLabel, singularLabel } from '#book/records/shared/type-label.ts';
import { conditionsIn, conditionWords, operators } from '../shared/conditions.ts';
import type { Automations, Named, UnsavedRule } from '../shared/routes.ts';
import { actionsOf, asksFirst, type Action, type Trigger } from '../shared/rule.ts';
import { startWords, triggerLabel } from '../shared/triggers.ts';
import { canHappen, families, transforms, triggerIcon, wordsFor } from './vocabulary.ts';

/** The last answer of the server. */
export let _autoData: Automations | null = null;

export function keepData(answer: Automations): void {
  _autoData = answer;
}

export function _autoEntList(): Automations['kinds'] {
  return _autoData?.kinds ?? [];
}

/** A kind that is no longer listed stays on offer for the rule that has it, or a save would point the rule at leads. */
export function _autoEntOptions(selected = ''): Choice[] {
  const listed = _autoEntList().map(({ type, label }) => ({ value: type, label: label === type ? label : `${label} (${type})` }));
  return !selected || listed.some(({ value }) => value === selected) ? listed : [...listed, { value: selected, label: selected }];
}

/** What one record of a type is called within a sentence. */
function kindOf(type: string): string {
  return (_autoEntList().find((kind) => kind.type === type)?.labelSingular ?? singularLabel(type)).toLowerCase();
}

export function _autoTrigLabel(trigger: Trigger | undefined): string {
  return triggerLabel(trigger, kindOf);
}

/** What starts a rule, as its sentence begins. */
export const startOfRule = (rule: UnsavedRule): string => capital(startWords(rule, kindOf));

/** What an action points at; without a name where that is not on file any more. */
function targetOf({ sequenceId, followupId, listId, eventId }: Action): { kind: string; name: string | undefined } | undefined {
  const { sequences, followups, lists, events } = _autoData ?? {};
  const kinds: [kind: string, id: string | undefined, rows: Named[] | undefined][] = [
    ['sequence', sequenceId, sequences],
    ['template', followupId, followups],
    ['list', listId, lists],
    ['event', eventId, events],
  ];
  const pointed = kinds.find(([, id, rows]) => id && rows);
  return pointed && { kind: pointed[0], name: pointed[2]?.find(({ id }) => id === pointed[1])?.name };
}

/** "Template gone", for a rule that can't do all that it should. */
export function goneFrom(rule: UnsavedRule): string {
  const gone = actionsOf(rule)
    .map(targetOf)
    .find((target) => target && !target.name);
  return gone ? `${capital(gone.kind)} gone` : '';
}

export function actionLabel(action: Action): string {
  const { type, field, stage, subject } = action;
  const target = targetOf(action);
  // Whom it is about is not known yet.
  const task = subject?.replaceAll('{name}', '…');
  return wordsFor(type).label + phrase(': ', target ? (target.name ?? 'not on file any more') : (field && labelOf(field)) || stage || task);
}

/** The words of this page, for others that show or build rules. */
export const _autoWords: {
  families: typeof families;
  canHappen: typeof canHappen;
  operators: typeof operators;
  transforms: typeof transforms;
  wordsFor: typeof wordsFor;
  actionLabel: typeof actionLabel;
  kindOf: typeof kindOf;
  startOfRule: typeof startOfRule;
  keepData: typeof keepData;
} = { families, canHappen, operators, transforms, wordsFor, actionLabel, kindOf, startOfRule, keepData };

export function _autoFlowHtml(rule: UnsavedRule): Html {
  const node = (tone: string, mark: IconKey, words: string): Html =>
    html`<span class="flow-node ${tone}">${icon(mark, 's')}${words}</span>`;
  const joined = (nodes: Html[], between: Html): Html => html`${nodes.map((one, at) => html`${at > 0 && between}${one}`)}`;
  const gates = [...(rule.companyDomainOnly ? ['company-owned domain'] : []), ...conditionsIn(rule.conditions).map(conditionWords)];
  const actions = actionsOf(rule).map((action) => node('act', wordsFor(action.type).icon, actionLabel(action)));
  const steps = [
    node('trigger', triggerIcon(rule.trigger?.type), _autoTrigLabel(rule.trigger)),
    gates.length > 0 && node('gate', 'funnel', `only if ${gates.join(rule.conditions?.match === 'any' ? ' or ' : ' and ')}`),
    asksFirst(rule) && node('gate', 'shield', 'wait for approval'),
    actions.length ? joined(actions, html`<span class="muted">+</span>`) : node('plain', 'file', 'log only'),
  ];
  return html`<div class="flow">${joined(
    steps.filter((step) => step !== false),
    icon('next', 's'),
  )}</div>`;
}

export function _engScopeHtml({ entityTypes, minScore, sources, companyDomainOnly, conditions }: UnsavedRule): Html | '' {
  const bits = [
    minScore && `score ≥ ${minScore}`,
    phrase('source: ', sources?.join(', ')),
    companyDomainOnly && 'company-owned email domains only',
    conditionsIn(conditions)
      .map(conditionWords)
      .join(conditions?.match === 'any' ? ' or ' : ' · '),
  ].filter(Boolean);
  const kinds = entityTypes
    ?.map((type) => (_autoEntList().find((kind) => kind.type === type)?.label ?? pluralLabel(type)).toLowerCase())
    .join(' and ');
  const words = [phrase('for ', kinds), phrase('if ', bits.join(' · '))].filter(Boolean).join(', ');
  return words ? html`<span class="cut">only ${words}</span>` : '';
}
