/** The form of one rule. Its picture is drawn from what a save would store. */
import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { isAdrift, rememberFocus } from '#core/page/focus-again.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, checkbox, type Choice, field, iconButton, sectionHead, select } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { capital } from '#core/shared/capital.ts';
import { OPP_STAGES } from '#book/deals/shared/stages.ts';
import { listFields } from '#book/lists/shared/rule-routes.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { KINDS } from '#zones/desk/shared/kinds.ts';
import { conditionsIn, displayText, operators } from '../shared/conditions.ts';
import { valueTransforms } from '../shared/field-changes.ts';
import { automations, saveRule, type Named, type UnsavedRule } from '../shared/routes.ts';
import {
  actionsOf,
  asksFirst,
  DEFAULT_TASK_SUBJECT,
  type Action,
  type ActionParameter,
  type Condition,
  type Trigger,
} from '../shared/rule.ts';
import { engagementTriggers, recordTypeOf, triggerDefaults } from '../shared/triggers.ts';
import { _autoData, _autoEntOptions, _autoFlowHtml, _autoTrigLabel, startOfRule } from './picture.ts';
import { canHappen, families, transforms, wordsFor } from './vocabulary.ts';

/** The rule as it was opened, whose fields without an input stay; what the form held then; and what it holds now. */
let opened: { rule: UnsavedRule; collected: string; typed?: UnsavedRule } | null = null;

const form = (): HTMLElement | null => document.getElementById('engRuleForm');
const input = (id: string): HTMLInputElement | null => document.getElementById(id) as HTMLInputElement | null;
const all = (selector: string, within: Element | null = form()): HTMLElement[] => [
  ...(within?.querySelectorAll<HTMLElement>(selector) ?? []),
];
const cellOf = (control: Element | null): HTMLElement | null | undefined => control?.closest<HTMLElement>('.cell');

/** By the input's id: the parameter that it holds, and the triggers that take it. */
const triggerInputs = {
  autoTrigEntity: ['entity', 'record.created', 'inactive', 'field.changed', 'schedule'],
  autoTrigEvery: ['every', 'schedule'],
  autoTrigField: ['field', 'field.changed'],
  autoTrigTo: ['to', 'field.changed'],
  autoTrigStage: ['stage', 'opp.stage'],
  autoTrigDays: ['days', 'inactive', 'task.overdue', 'zone.expiring'],
  autoTrigCount: ['count', 'opened_multi'],
  autoTrigMins: ['minutes', 'zone.dwell'],
} as const;

/** What happens in a colleague's zone sets off their own rules. */
const { shared: _, ...ownKinds } = KINDS;

const choicesOf = (labels: { readonly [value: string]: string }): Choice[] =>
  Object.entries(labels).map(([value, label]) => ({ value, label }));

/** A stored value that is not on offer any more stays chosen. */
function including(choices: readonly Choice[], value = '', label = value): Choice[] {
  return !value || choices.some((choice) => choice.value === value) ? [...choices] : [...choices, { value, label }];
}

/** By its heading, as the inputs show it, the stored name of a field. */
let fieldNames: ReadonlyMap<string, string> = new Map();
const fieldNamed = (heading: string): string => fieldNames.get(comparable(heading)) ?? heading;

/** Where two fields share a heading, the first holds. */
function nameFields(fields: readonly string[]): void {
  fieldNames = new Map(fields.toReversed().map((name) => [comparable(labelOf(name)), name]));
}

function fieldsIn({ trigger, conditions, ...rule }: UnsavedRule): string[] {
  return [trigger, ...conditionsIn(conditions), ...actionsOf(rule)].flatMap((part) => part?.field || []);
}
const stageChoices = (none: string, stage?: string): Choice[] =>
  including([{ value: '', label: none }, ...OPP_STAGES.map((value) => ({ value, label: value }))], stage);

function triggerHtml(rule: UnsavedRule): Html {
  const { type = 'clicked', entity, every = 'daily', field: name, to, stage, days, count, minutes, zoneKind } = rule.trigger ?? {};
  const kind = type === 'schedule' ? recordTypeOf(rule) : entity || (rule.id ? triggerDefaults.entity : '');
  const plain = (one: string): string => (one === 'schedule' ? 'on a schedule' : _autoTrigLabel({ type: one, entity: 'record' }));
  const offered = (one: string): boolean => one === type || canHappen(one);
  const types = families.flatMap(({ label, triggers }) =>
    triggers.filter(offered).map((value) => ({ value, label: `${label}: ${plain(value)}` })),
  );
  const own = (id: string, more: object = {}): { over: true; more: { [name: string]: unknown } } => ({ over: true, more: { id, ...more } });
  const number = (label: string, id: string, value?: number, placeholder?: number): Html =>
    field({ label, type: 'number', value, ...own(id, { min: 1, placeholder }) });
  return html`${select({ label: 'When', value: type, choices: including(types, type), change: call('_autoTrigChange'), full: true, ...own('autoTrig') })}
    ${select({ label: 'Record', value: kind, choices: _autoEntOptions(kind), change: call('_autoTrigFieldList'), ...own('autoTrigEntity') })}
    ${select({ label: 'How often', value: every, choices: choicesOf({ once: 'Once, on Run now', hourly: 'Hourly', daily: 'Daily', weekly: 'Weekly' }), ...own('autoTrigEvery') })}
    ${field({ label: 'Field', value: labelOf(name ?? ''), ...own('autoTrigField', { list: 'autoTrigFieldList' }) })}
    <div id="autoTrigToWrap">${field({ label: 'Becomes', value: to, ...own('autoTrigTo', { placeholder: 'Anything' }) })}</div>
    ${select({ label: 'Stage', value: stage, choices: stageChoices('Any stage', stage), ...own('autoTrigStage') })}
    ${number('Days', 'autoTrigDays', days)}
    ${number('Opens', 'autoTrigCount', count, triggerDefaults.count)}
    ${number('Minutes', 'autoTrigMins', minutes, triggerDefaults.minutes)}
    ${select({ label: 'Kind of zone', value: zoneKind, choices: choicesOf({ '': 'Any', ...ownKinds }), ...own('autoTrigZone') })}`;
}

function conditionHtml({ field: name, op, value }: Condition = {}): Html {
  const chosen = op === 'nempty' ? 'nonempty' : op || 'eq';
  return html`<div class="rule-condition">
    ${field({ label: 'Field', name: 'field', value: labelOf(name ?? ''), over: true, more: { list: 'autoTrigFieldList' } })}
    ${select({ label: 'Test', name: 'op', value: chosen, over: true, choices: including(choicesOf(operators), chosen) })}
    ${field({ label: 'Value', name: 'value', value: displayText(value), over: true })}
    ${iconButton({ label: 'Remove this condition', icon: 'close', small: true, press: call('_autoDropCondition', element) })}
  </div>`;
}

function gatesHtml({ conditions, companyDomainOnly, entityTypes = [], sources, minScore }: UnsavedRule): Html {
  const match = choicesOf({ all: 'All conditions hold', any: 'Any condition holds' });
  const who = choicesOf({ '': 'Contacts and leads', contact: 'Contacts', lead: 'Leads' });
  return html`<div id="autoGates">
      ${sectionHead({ title: 'Only if', actions: button({ label: 'Condition', icon: 'plus', small: true, press: call('_autoAddCondition') }) })}
      <div id="autoConds">${conditionsIn(conditions).map(conditionHtml)}</div>
      <div class="form">${select({ label: 'It fires when', over: true, value: conditions?.match, choices: match, more: { id: 'autoMatch' } })}</div>
      ${checkbox({ label: 'Company-owned email domains only', checked: companyDomainOnly === true, more: { id: 'autoDomainOnly' } })}
    </div>
    <div id="autoScope">
      ${sectionHead({ title: 'Only if' })}
      <div class="form">
        ${select({ label: 'For', over: true, value: entityTypes.length === 1 ? entityTypes[0] : '', choices: who, more: { id: 'autoScopeType' } })}
        ${field({ label: 'Score at least', type: 'number', over: true, value: minScore || '', more: { id: 'autoScopeScore', min: 0, max: 100 } })}
        ${field({ label: 'Source contains one of', over: true, full: true, value: sources?.join(', '), more: { id: 'autoScopeSources', placeholder: 'web, referral' } })}
      </div>
    </div>`;
}

const setFieldIds = { field: 'actFieldName', transform: 'actFieldTr', value: 'actFieldVal', from: 'actFieldFrom', to: 'actFieldTo' };

function parameterHtml(name: ActionParameter, action: Action, id: string | undefined): Html {
  const value = name === 'field' ? labelOf(action.field ?? '') : action[name];
  const typed = (label: string, more: object = {}): Html => field({ label, name, value, over: true, more: { ...(id && { id }), ...more } });
  const picked = (label: string, choices: Choice[]): Html => select({ label, name, value, over: true, choices, more: id ? { id } : {} });
  const named = (label: string, rows: Named[] = []): Html =>
    picked(
      label,
      including(
        [{ value: '', label: 'Choose…' }, ...rows.map((one) => ({ value: one.id, label: one.name }))],
        value,
        'Not on file any more',
      ),
    );
  const inputs: Record<ActionParameter, () => Html> = {
    subject: () => typed('Subject', { placeholder: DEFAULT_TASK_SUBJECT }),
    assignee: () => typed('For', { placeholder: 'Me', list: 'autoPeople' }),
    sequenceId: () => named('Sequence', _autoData?.sequences),
    followupId: () => named('Template (a real send)', _autoData?.followups),
    listId: () => named('List', _autoData?.lists),
    eventId: () => named('Event', _autoData?.events),
    field: () => typed('Field', { list: 'autoTrigFieldList' }),
    transform: () => picked('How', choicesOf(transforms)),
    value: () => typed('Value'),
    from: () => typed('Find'),
    to: () => typed('Replace with'),
    stage: () => picked('Stage', stageChoices('Choose…', value)),
    prompt: () => typed('Prompt'),
    url: () => typed('Address', { placeholder: 'https://' }),
    text: () => typed('Text', { placeholder: 'May hold {name} and {headlines}' }),
  };
  return inputs[name]();
}

/** The rule's own actions in their order, then those that it could have. */
function actionsHtml(rule: UnsavedRule): Html {
  const own = actionsOf(rule);
  const others = (_autoData?.actionTypes ?? []).filter((type) => !own.some((action) => action.type === type)).map((type) => ({ type }));
  const actions: Action[] = [...own, ...others];
  const lines = actions.map((action, at) => {
    const { label, takes = [] } = wordsFor(action.type);
    const ids: { [Name in ActionParameter]?: string } = action === actions.find(({ type }) => type === 'set_field') ? setFieldIds : {};
    return html`<div class="rule-action" data-action="${JSON.stringify(action)}">
      ${checkbox({ label: capital(label), checked: at < own.length, more: ids.field ? { id: 'actField' } : {} })}
      ${takes.length > 0 && html`<div class="form">${takes.map((name) => parameterHtml(name, action, ids[name]))}</div>`}
    </div>`;
  });
  return html`<div id="autoActions">${lines}</div>`;
}

const isTicked = (line: Element): boolean => line.querySelector<HTMLInputElement>('.chk')?.checked === true;

/** The inputs within an element that are in use, by name. Blanks count in what is put before or behind a value. */
function valuesIn(within: Element): { [name: string]: string } {
  const used = (all('[name]', within) as HTMLInputElement[]).filter((control) => !cellOf(control)?.hidden);
  const read = (name: string, value: string): string =>
    /^(value|from|to)$/.test(name) ? value : name === 'field' ? fieldNamed(value.trim()) : value.trim();
  const values = used.map(({ name, value }) => [name, read(name, value)]);
  return Object.fromEntries(values.filter(([, value]) => value));
}

function collectAction(line: HTMLElement): Action {
  const stored = JSON.parse(line.dataset['action'] ?? '{}') as Action;
  for (const name of wordsFor(stored.type).takes ?? []) delete stored[name];
  return { ...stored, ...valuesIn(line) };
}

function collectTrigger(): Trigger {
  const type = input('autoTrig')?.value ?? '';
  const parameters = Object.entries(triggerInputs).flatMap(([id, [name, ...types]]) => {
    const { value = '', type: kind } = input(id) ?? {};
    const read = kind === 'number' ? Number(value) : name === 'field' ? fieldNamed(value) : value.trim();
    return value.trim() && types.some((one) => one === type) ? [[name, read]] : [];
  });
  const zoneKind = type.startsWith('zone.') && input('autoTrigZone')?.value;
  return { type, ...Object.fromEntries(parameters), ...(zoneKind && { zoneKind }) };
}

function collect(): UnsavedRule {
  const {
    entityTypes: _types,
    sources: _sources,
    minScore: _score,
    conditions: _conditions,
    companyDomainOnly: _domain,
    ...kept
  } = opened?.rule ?? {};
  const { entity, ...trigger } = collectTrigger();
  const value = (id: string): string => input(id)?.value.trim() ?? '';
  const listed = (id: string): string[] =>
    value(id)
      .split(',')
      .flatMap((one) => one.trim() || []);
  const gates = engagementTriggers.includes(trigger.type)
    ? { entityTypes: listed('autoScopeType'), sources: listed('autoScopeSources'), minScore: Number(value('autoScopeScore')) || 0 }
    : {
        conditions: { match: value('autoMatch'), rules: conditionsIn({ rules: all('.rule-condition').map(valuesIn) }) },
        companyDomainOnly: input('autoDomainOnly')?.checked === true,
      };
  const about =
    trigger.type === 'schedule' ? { trigger, entityTypes: [entity ?? ''] } : { trigger: { ...trigger, ...(entity && { entity }) } };
  const actions = all('.rule-action').filter(isTicked).map(collectAction);
  return { ...kept, name: value('autoName'), approve: input('autoApprove')?.checked === true, ...gates, ...about, actions };
}

function show(place: HTMLElement | null | undefined, isShown: boolean): void {
  if (place) place.hidden = !isShown;
}

/** Shows the inputs of the ticked actions, of a `set_field` those that its transform needs, and draws the picture. */
export function _autoFieldTrChange(): void {
  for (const line of all('.rule-action')) {
    const control = (name: string): HTMLInputElement | null => line.querySelector(`[name="${name}"]`);
    const transform = control('transform')?.value || 'set';
    show(line.querySelector<HTMLElement>('.form'), isTicked(line));
    show(cellOf(control('value')), valueTransforms.includes(transform));
    for (const name of ['from', 'to']) show(cellOf(control(name)), transform === 'replace');
  }
  show(cellOf(input('autoMatch')), all('.rule-condition').length > 1);
  const [picture, typed] = [document.getElementById('autoPreview'), collect()];
  if (picture) picture.innerHTML = _autoFlowHtml(typed).text;
  if (picture && opened) opened.typed = typed;
}

export async function _autoTrigFieldList(): Promise<void> {
  const entityType = recordTypeOf(collect());
  const answer = await ask(listFields, { entityType });
  const list = document.getElementById('autoTrigFieldList');
  if (!answer.ok || !list || entityType !== recordTypeOf(collect())) return;
  const rule = opened?.rule ?? {};
  nameFields([...(recordTypeOf(rule) === entityType ? fieldsIn(rule) : []), ...answer.fields]);
  list.innerHTML = html`${[...new Set(answer.fields.map(labelOf))].map((heading) => html`<option value="${heading}"></option>`)}`.text;
}

/** Shows what a rule on zones can ask besides. */
export function _zvZaShow(triggerType: string): void {
  show(cellOf(input('autoTrigZone')), triggerType.startsWith('zone.'));
}

function showTriggerInputs(): void {
  const type = input('autoTrig')?.value ?? '';
  for (const [id, [, ...types]] of Object.entries(triggerInputs))
    show(
      cellOf(input(id)),
      types.some((one) => one === type),
    );
  show(input('autoTrigToWrap'), type === 'field.changed');
  show(input('autoScope'), engagementTriggers.includes(type));
  show(input('autoGates'), !engagementTriggers.includes(type));
  input('autoTrigDays')?.setAttribute(
    'placeholder',
    String({ inactive: triggerDefaults.quietDays, 'zone.expiring': triggerDefaults.expiryDays }[type] ?? ''),
  );
  _zvZaShow(type);
  _autoFieldTrChange();
  void _autoTrigFieldList();
}

export function _autoTrigChange(): void {
  const approve = input('autoApprove');
  // What goes over the whole book asks first, unless the user says otherwise.
  if (approve && input('autoTrig')?.value === 'schedule') approve.checked = true;
  showTriggerInputs();
}

export function _autoAddCondition(): void {
  input('autoConds')?.insertAdjacentHTML('beforeend', conditionHtml().text);
  all('.rule-condition:last-child input')[0]?.focus();
  _autoFieldTrChange();
}

export function _autoDropCondition(inside: Element): void {
  inside.closest('.rule-condition')?.remove();
  _autoFieldTrChange();
}

function close(): void {
  opened = null;
  form()?.replaceChildren();
}

/** False when the user wants to keep what they typed. */
export async function _autoCloseBuilder(): Promise<boolean> {
  const isTyped = opened && input('autoTrig') && JSON.stringify(collect()) !== opened.collected;
  if (isTyped && !(await showConfirm('Discard the changes to this rule?', [], 'Discard'))) return false;
  close();
  begunAt(document);
  return true;
}

/** Gives the focus back to what opened the builder. */
let begunAt: ReturnType<typeof rememberFocus> = () => {};

/** Opens the builder on a rule, or on a new one. */
export async function _autoEdit(id: string): Promise<void> {
  const focusAgain = rememberFocus();
  if (!(await _autoCloseBuilder()) || !form()) return;
  begunAt = focusAgain;
  const rule: UnsavedRule = _autoData?.rules.find((one) => one.id === id) ?? { enabled: true };
  opened = { rule, collected: '' };
  draw(rule, id);
  opened.collected = JSON.stringify(collect());
  input('autoName')?.focus();
}

/** Puts the builder back as it was when the page was left in the middle of a rule. */
export function resumeBuilder(): void {
  const { rule, collected, typed } = opened ?? {};
  if (typed && JSON.stringify(typed) !== collected) draw(typed, rule?.id ?? '');
  else opened = null;
}

function draw(rule: UnsavedRule, id: string): void {
  const place = form();
  if (!place) return;
  const changed = call('_autoFieldTrChange');
  nameFields(fieldsIn(rule));
  place.innerHTML = card({
    title: id ? 'Edit the rule' : 'New rule',
    editing: true,
    more: { oninput: changed, onchange: changed },
    actions: [
      button({ label: 'Cancel', small: true, press: call('_autoCloseBuilder') }),
      button({ label: 'Save', small: true, kind: 'primary', press: call('_autoSaveRule', id), more: { id: 'autoSave' } }),
    ],
    body: html`<div id="autoPreview"></div>
      <div class="form">${field({ label: 'Name', value: rule.name, over: true, full: true, more: { id: 'autoName' } })}${triggerHtml(rule)}</div>
      ${gatesHtml(rule)}
      ${sectionHead({ title: 'Then', actions: checkbox({ label: 'Ask me first', checked: asksFirst(rule), more: { id: 'autoApprove' } }) })}
      ${actionsHtml(rule)}
      <datalist id="autoTrigFieldList"></datalist>
      <datalist id="autoPeople">${_autoData?.people.map(({ name }) => html`<option value="${name}"></option>`)}</datalist>`,
  }).text;
  showTriggerInputs();
}

/** The rule as it is stored now, which another window may have changed or switched, with what was changed in the builder. */
function withChanges(stored: UnsavedRule, rule: UnsavedRule): UnsavedRule {
  const drawn = JSON.parse(opened?.collected || '{}') as UnsavedRule;
  const dropped = Object.keys(drawn).filter((key) => !(key in rule));
  const kept = Object.entries(stored).filter(([key]) => !dropped.includes(key));
  return { approve: rule.approve, ...Object.fromEntries(kept), ...changedSince(drawn, rule) };
}

/** A rule that was not stored stays in the builder. */
export async function _autoSaveRule(editId = ''): Promise<void> {
  const [rule, save] = [collect(), input('autoSave')];
  if (!save || save.disabled) return;
  if (rule.trigger?.type === 'field.changed' && !rule.trigger.field)
    return void showToast({ kind: 'error', title: 'Not saved', msg: 'Say which field to watch.' });
  if (!rule.actions?.length) showToast({ kind: 'warn', title: 'No actions picked', msg: 'This rule will only log matches.' });
  save.disabled = true;
  const now = editId ? await ask(automations, {}) : undefined;
  const stored = now?.ok && now.rules.find(({ id }) => id === editId);
  const whole = stored ? withChanges(stored, rule) : rule;
  const name = whole.name || startOfRule(whole);
  const { enabled = true } = whole;
  const answer =
    now?.ok === false ? now : await ask(saveRule, { op: 'save', rule: { ...whole, name, enabled, ...(editId && { id: editId }) } });
  save.disabled = false;
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Not saved', msg: answer.error });
  close();
  await on._engLoad();
  if (isAdrift()) document.querySelector<HTMLElement>(`[data-rule="${CSS.escape(answer.rule.id)}"] .two`)?.focus();
}
