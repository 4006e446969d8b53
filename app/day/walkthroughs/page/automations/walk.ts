/** Sets up automations: ready-made ones or one of the user's own, each tried before it is turned on. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import {
  automations,
  deleteRule,
  ranWords,
  runRule,
  saveRule,
  testRule,
  toggleRule,
  type UnsavedRule,
} from '#outreach/automations/shared/routes.ts';
import { asksFirst } from '#outreach/automations/shared/rule.ts';
import { type Blanks, buildRecipe, listRecipes, type RecipeList } from '../../shared/recipes.ts';
import { _zvsWizFlow, type Flow, type Opened, type Walkthrough } from '../flow.ts';
import { setupChanged } from '../guide.ts';
import { _zvsWizKit as kit } from '../kit.ts';
import { editOf, newRule, triggerFault } from './custom-rule.ts';
import { actionsStep, recordsStep, triggerStep } from './custom-steps.ts';
import { type AutoState, type Draft, summaryOf } from './state.ts';
import { blanksStep, ownRules, pathStep, pickStep, tryStep } from './steps.ts';

export interface AutoOptions {
  path?: 'setup' | 'custom';
  /** The id of a rule to edit. */
  edit?: string;
}

/** What there is to pick from, and the rules that the user has. */
async function read(): Promise<({ ok: true; lists: AutoState['o']['lists'] } & RecipeList) | Refused> {
  const { re, events } = (on._zvsWizCtx().ST.pack ?? {}) as { re?: boolean; events?: boolean };
  const flags = { ...(re && { re: '1' as const }), ...(events && { events: '1' as const }) };
  const [known, rules] = await Promise.all([ask(listRecipes, flags), ask(automations, {})]);
  if (!known.ok) return { ok: false, error: kit.err(known, 'The automations could not be read.') };
  if (!rules.ok) return { ok: false, error: kit.err(rules, 'The automations could not be read.') };
  if (!on._autoData?.rules.length) on._autoWords.keepData(rules);
  return { ...known, lists: rules };
}

async function open({ path, edit }: AutoOptions): Promise<Opened<AutoState> | Refused> {
  const known = await read();
  if (!known.ok) return known;
  const edited = known.rules.find(({ id }) => id === edit);
  return {
    step: edited || path ? 2 : 1,
    o: {
      ...known,
      path: edited ? 'custom' : (path ?? ''),
      picks: new Map(),
      drafts: [],
      custom: edited ? editOf(edited, summaryOf(edited)) : newRule(),
      fields: new Map(),
    },
  };
}

const turnOn = (): { label: string; press: ReturnType<typeof call> } => ({ label: 'Turn them on', press: call('_zvsAwTurnOn') });
const pickPath = {
  label: 'What to automate',
  title: 'What do you want to automate?',
  draw: pathStep,
  below: ownRules,
  forward: ({ o }: AutoState) => (o.path ? { label: '', press: call('_zvsAwStep', 2) } : null),
};

export const flow: Flow<AutoState> = _zvsWizFlow<AutoState>({
  key: 'automations',
  said: 'automations',
  title: 'Automations',
  subtitle: ({ o }) => o.custom.edits?.name ?? '',
  onStep: '_zvsAwStep',
  open,
  async again({ o }) {
    const now = await read();
    if (now.ok) Object.assign(o, now);
  },
  steps: ({ o }) =>
    o.path === 'custom'
      ? [
          pickPath,
          {
            label: 'What starts it',
            draw: triggerStep,
            needs: ({ o: { custom } }) => triggerFault(custom.trigger),
            forward: () => ({ label: '', press: call('_zvsAwCustomNext', 3) }),
          },
          { label: 'Which records', draw: recordsStep, forward: () => ({ label: '', press: call('_zvsAwCustomNext', 4) }) },
          { label: 'What it does', draw: actionsStep, forward: () => ({ label: 'Try it', press: call('_zvsAwTryCustom') }) },
          {
            label: 'Try it',
            needs: ({ o: { drafts } }) => !drafts.length && 'Try it first.',
            draw: tryStep,
            forward: ({ o: { custom } }) => ({ ...turnOn(), label: custom.edits ? 'Save it' : 'Turn it on' }),
          },
        ]
      : [
          pickPath,
          {
            label: 'Pick',
            title: 'Pick what you want done',
            draw: pickStep,
            needs: ({ o: { picks } }) => !picks.size && 'Pick at least one.',
          },
          {
            label: 'Fill in',
            title: 'A blank or two',
            draw: blanksStep,
            forward: () => ({ label: 'Try them', press: call('_zvsAwTrySetup') }),
          },
          { label: 'Try', title: 'This is what they would do', draw: tryStep, forward: turnOn },
        ],
  done: {
    title: ({ o, parts = [] }) =>
      parts.every(({ ok }) => ok === false) ? 'Nothing was turned on' : o.custom.edits ? 'Saved' : 'Your automations are running',
    buttons: () => [
      kit.btn(on._zvsWizCtx(), 'See them in Automations', call('_zvAutoWizGoPage'), true),
      kit.btn(on._zvsWizCtx(), 'Set up another', call('_zvsWizOpen', 'automations')),
      kit.btn(on._zvsWizCtx(), 'Back to Start', call('_zvsHome')),
    ],
  },
});
export const automationsWalk: Walkthrough = flow.walkthrough;

export function _zvsAwPath(path: 'setup' | 'custom'): void {
  flow.change(({ o }) => Object.assign(o, { path, custom: newRule(), drafts: o.drafts }), false);
  flow.step(2);
}
export function _zvsAwStep(to: number): void {
  flow.step(to);
}

export function _zvsAwPick(id: string): void {
  flow.change((state) => {
    state.error = '';
    const { picks, recipes } = state.o;
    const recipe = recipes.find((one) => one.id === id);
    if (!recipe || picks.delete(id)) return;
    picks.set(id, { approve: recipe.ask, ...Object.fromEntries(recipe.blanks.map(({ k, def }) => [k, def])) });
  });
}
export function _zvsAwBlank(id: string, blank: string, given: string | boolean): void {
  flow.change(({ o }) => {
    const blanks: Blanks | undefined = o.picks.get(id);
    if (blanks) blanks[blank] = given;
  }, blank === 'stage');
}

/** Takes away what an earlier try has stored. */
export async function dropDrafts({ o }: AutoState): Promise<void> {
  const ids = o.drafts.flatMap(({ rule }) => rule?.id || []);
  o.drafts = [];
  for (const id of ids) await ask(deleteRule, { op: 'delete', id });
}

/** Stores a rule that is off, and has the engine say what it would do. */
export async function saveAndTest(title: string, rule: UnsavedRule, more: Partial<Draft> = {}): Promise<Draft> {
  const saved = await ask(saveRule, { op: 'save', rule: { ...rule, enabled: false, draft: true } });
  if (!saved.ok) return { ...more, title, error: kit.err(saved, 'It could not be saved.'), keep: false };
  const test = await ask(testRule, { op: 'test', id: saved.rule.id });
  const answered = test.ok ? test : { error: kit.err(test, 'The dry run did not answer.') };
  return { ...more, title, rule: saved.rule, test: answered, error: '', keep: true };
}

export function _zvsAwTrySetup(): Promise<void> {
  return flow.press('Trying them…', async (state, say) => {
    const { o } = state;
    if (!o.picks.size) return 'Pick at least one.';
    await dropDrafts(state);
    let at = 0;
    for (const [recipeId, blanks] of o.picks) {
      const title = o.recipes.find(({ id }) => id === recipeId)?.title ?? recipeId;
      say(`Trying “${title}” (${++at} of ${o.picks.size})…`);
      const built = await ask(buildRecipe, { recipeId, blanks });
      o.drafts.push(
        built.ok ? await saveAndTest(title, built.rule) : { title, error: kit.err(built, 'It could not be built.'), keep: false },
      );
    }
    return { step: 4 };
  });
}

export function _zvsAwKeep(at: number): void {
  flow.change(({ o }) => {
    const draft = o.drafts[at];
    if (draft) draft.keep = !draft.keep;
  });
}

/** Saves a draft as the rule it is to be; one that takes another's place goes itself. */
async function settle({ title, rule, error, keep, replaces }: Draft): Promise<Part | undefined> {
  if (error) return { ok: false, text: `${title} — ${error}` };
  if (!rule) return undefined;
  if (!keep) {
    await ask(deleteRule, { op: 'delete', id: rule.id });
    return { ok: true, text: `${title} — left out` };
  }
  // A rule that was off stays off when it is edited.
  const enabled = replaces?.enabled !== false;
  const saved = await ask(saveRule, {
    op: 'save',
    rule: { ...rule, enabled, draft: false, ...(replaces && { id: replaces.id, createdAt: replaces.createdAt }) },
  });
  if (!saved.ok) return { ok: false, text: `${title} — ${kit.err(saved, 'not saved')}` };
  if (replaces) await ask(deleteRule, { op: 'delete', id: rule.id });
  const asks = asksFirst(rule) ? ' — asks you first, in Automations' : '';
  const said = `${replaces ? 'Saved' : 'On'}: ${rule.name || title}`;
  if (rule.trigger?.every !== 'once' || !enabled || replaces?.runs) return { ok: true, text: `${said}${asks}` };
  // No clock comes by for it.
  const ran = await ask(runRule, { op: 'run', id: saved.rule.id });
  return ran.ok ? { ok: true, text: `${said} — ${ranWords(ran)}` } : { ok: false, text: `${said}, but it did not run: ${kit.err(ran)}` };
}

export function _zvsAwTurnOn(): Promise<void> {
  return flow.press('Turning them on…', async ({ o }) => {
    if (!o.drafts.some(({ keep }) => keep)) return 'Nothing is ticked to turn on.';
    const parts: Part[] = [];
    for (const draft of o.drafts) parts.push((await settle(draft)) ?? { ok: null, text: `${draft.title} — nothing to save` });
    o.drafts = [];
    void setupChanged();
    const rules = await ask(automations, {});
    if (rules.ok) o.rules = rules.rules.filter(({ draft }) => !draft);
    return parts.length ? parts : [{ ok: true, text: 'Nothing changed.' }];
  });
}

export async function _zvsAwToggleRule(id: string): Promise<void> {
  const state = flow.mine();
  if (!state || state.busy) return;
  const rule = state.o.rules.find((one) => one.id === id);
  const answer = await ask(toggleRule, { op: 'toggle', id, enabled: rule?.enabled === false });
  if (answer.ok && rule) rule.enabled = answer.enabled;
  flow.update(state, { error: answer.ok ? '' : kit.err(answer, 'That automation could not be switched.') });
}

export async function _zvsAwHotRules(): Promise<void> {
  await on._zvsWizOpen('rules');
}
export async function _zvAutoWizGoPage(): Promise<void> {
  await on._zvOpenAutomations();
}
