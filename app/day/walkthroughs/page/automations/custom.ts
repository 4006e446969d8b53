/** What the controls of the rule builder do. */
import { ask } from '#core/page/ask.ts';
import { listFields } from '#book/lists/shared/rule-routes.ts';
import { type ActionParameter, MOST_ACTIONS, type Trigger } from '#outreach/automations/shared/rule.ts';
import { asksByItself, builtRule, type CustomRule, editOf, faultIn, kindOf, newAction, startOf } from './custom-rule.ts';
import { type AutoState, summaryOf } from './state.ts';
import { dropDrafts, flow, saveAndTest } from './walk.ts';

function change(edit: (custom: CustomRule, state: AutoState) => unknown, redraw: boolean = true): void {
  flow.change((state) => {
    state.error = '';
    edit(state.o.custom, state);
  }, redraw);
}

/** Each record type's fields are read once; without them the boxes take any name. */
async function readFields(): Promise<void> {
  const state = flow.mine();
  const entityType = state && kindOf(state.o.custom.trigger);
  if (!state || !entityType || state.o.fields.has(entityType)) return;
  state.o.fields.set(entityType, []);
  const answer = await ask(listFields, { entityType });
  if (!answer.ok) return;
  state.o.fields.set(entityType, answer.fields);
  flow.update(state, {});
}

export function _zvsAwEdit(id: string): void {
  flow.change((state) => {
    const rule = state.o.rules.find((one) => one.id === id);
    if (rule) Object.assign(state.o, { path: 'custom', custom: editOf(rule, summaryOf(rule)) });
    if (rule) Object.assign(state, { step: 2, error: '' });
  });
  void readFields();
}

export function _zvsAwTrig(type: string): void {
  change((custom) => {
    custom.trigger = startOf(type);
    followActions(custom);
  });
  void readFields();
}

const numbers: readonly string[] = ['days', 'count', 'minutes'];
export function _zvsAwTrigSet(key: keyof Trigger & string, given: string, redraw: boolean = true): void {
  change(
    ({ trigger }) => {
      const settings = trigger as unknown as Record<string, unknown>;
      settings[key] = numbers.includes(key) ? Number.parseInt(given, 10) || 0 : given;
      if (key === 'to' && !given) delete settings[key];
    },
    redraw || key === 'entity',
  );
  if (key === 'entity') void readFields();
}

export function _zvsAwCond(at: number, key: 'field' | 'op' | 'value', given: string, redraw: boolean = true): void {
  change(({ conditions }) => conditions[at] && Object.assign(conditions[at], { [key]: given }), redraw);
}
export function _zvsAwCondAdd(): void {
  change(({ conditions }) => conditions.push({ field: '', op: 'eq', value: '' }));
}
export function _zvsAwCondDel(at: number): void {
  change(({ conditions }) => conditions.splice(at, 1));
}
export function _zvsAwMatch(match: 'all' | 'any'): void {
  change((custom) => (custom.match = match));
}

/** Until the user has chosen, what the rule does tells whether it asks. */
function followActions(custom: CustomRule): void {
  if (!custom.approveSet) custom.approve = asksByItself(custom);
}

export function _zvsAwAct(type: string): void {
  change((custom, state) => {
    const { actions } = custom;
    const at = actions.findIndex((action) => action.type === type);
    if (at < 0 && actions.length >= MOST_ACTIONS) {
      state.error = 'Five actions is the most one automation runs — make a second one for more.';
      return;
    }
    if (at < 0) actions.push(newAction(type));
    else actions.splice(at, 1);
    followActions(custom);
  });
}
export function _zvsAwActSet(at: number, name: ActionParameter, given: string, redraw: boolean = true): void {
  change(({ actions }) => actions[at] && (actions[at][name] = given), redraw);
}
export function _zvsAwApprove(approve: boolean): void {
  change((custom) => Object.assign(custom, { approve, approveSet: true }));
}
export function _zvsAwName(name: string): void {
  change((custom) => (custom.name = name), false);
}

export function _zvsAwCustomNext(to: number): void {
  flow.step(to);
  void readFields();
}

export function _zvsAwTryCustom(): Promise<void> {
  return flow.press('Trying it against your records…', async (state) => {
    const { custom } = state.o;
    const fault = faultIn(custom);
    if (fault) return fault;
    await dropDrafts(state);
    const rule = builtRule(custom, summaryOf);
    const draft = await saveAndTest(rule.name ?? '', rule, { replaces: custom.edits });
    state.o.drafts = [draft];
    return draft.error || { step: 5 };
  });
}
