import { route } from '#core/shared/route.ts';
import { anObject, aText, inputOf, type ToolInput } from '#ai/tools/shared/tool.ts';
import { dryRunAutomation, type DryRun } from '../../shared/app-tools.ts';
import type { Io } from './io.ts';
import { lines, objectOf, required, textOf, type OutsideTool } from './tool.ts';

interface Rule {
  id: string;
  name: string;
  enabled?: boolean;
  draft?: boolean;
  actions?: { type?: string; sequenceId?: string }[];
}
interface Recipe {
  id: string;
  title: string;
  then: string;
  blanks: { k: string; label: string; kind: string; def?: unknown }[];
  have: Rule | null;
}

const recipeList = route<object, { recipes: Recipe[]; rules: Rule[] }>('GET', '/api/start/automations');
const buildRule = route<{ recipeId: string; blanks: ToolInput }, { rule: Rule }>('POST', '/api/start/automations/build');
const ruleList = route<object, { rules: Rule[]; sequences?: { id: string; name: string }[] }>('GET', '/api/automations');
const saveRule = route<{ op: 'save'; rule: Rule }, { rule: Rule }>('POST', '/api/automations');

export function dryRunText(run: DryRun): string {
  if (run.sweep) {
    const count = run.count ?? (run.wouldMerge?.length ?? 0) + (run.wouldAsk?.length ?? 0);
    return `Dry run over the whole book: ${count} change(s) it would make${run.askFirst ? ", each waiting for the user's OK" : ''}. Nothing was changed.`;
  }
  const { sample, wouldRun, actions = [], gates = [], sampleNote, note } = run;
  if (!sample) return note || 'Nothing to try it on yet -- it starts working when the first one comes in.';
  const sentences = [
    `Tried on ${sample.who} (${sample.type}): ${wouldRun ? `it would fire -- ${actions.join('; ')}` : 'it would NOT fire for them'}`,
    gates.length && `Conditions: ${gates.map(({ pass, label }) => `${pass ? 'pass' : 'FAIL'} ${label}`).join(', ')}`,
    sampleNote?.replace(/\.$/, ''),
    'Nothing was done.',
  ];
  return sentences.filter(Boolean).join('. ');
}

const dryRun = (io: Io, id: string): Promise<string> =>
  io.api(dryRunAutomation, { id }).then(dryRunText, (error: Error) => `The dry run did not answer: ${error.message.replace(/\.$/, '')}.`);

function recipeLine({ id, title, then, blanks, have }: Recipe): string {
  const asked = blanks.map(({ k, label, kind, def }) => `${k} (${label}; ${kind}${textOf(def) && `, default ${textOf(def)}`})`);
  const had = have ? ` The user has it: "${have.name}" [${have.id}], ${have.enabled ? 'on' : 'off'}.` : '';
  return `- [${id}] ${title} -- ${then.replace(/\.$/, '')}.${asked.length ? ` Blanks: ${asked.join(', ')}.` : ''}${had}`;
}

/** An assistant may name a sequence by its title; a rule for one that is not there would do nothing when it fires. */
async function withSequences(io: Io, rule: Rule): Promise<Rule> {
  if (!rule.actions?.some(({ sequenceId }) => sequenceId)) return rule;
  const { sequences = [] } = await io.api(ruleList, {});
  const actions = rule.actions.map((action) => {
    const wanted = action.sequenceId;
    if (!wanted) return action;
    const found =
      sequences.find(({ id }) => id === wanted) ?? sequences.find(({ name }) => name.toLowerCase() === wanted.trim().toLowerCase());
    if (!found) throw new Error(`no sequence "${wanted}" is on file. list_automation_recipes names them.`);
    return { ...action, sequenceId: found.id };
  });
  return { ...rule, actions };
}

const ruleId = aText('The automation’s id, from list_automation_recipes or try_automation_recipe.');

export const TOOLS: OutsideTool[] = [
  {
    name: 'list_automation_recipes',
    description: 'The ready-made automations with their blanks, and the automations that the user has.',
    input_schema: inputOf(),
    presses: [recipeList, ruleList],
    async run(_, io) {
      const { recipes } = await io.api(recipeList, {});
      const { rules, sequences = [] } = await io.api(ruleList, {});
      const own = rules
        .filter(({ draft }) => !draft)
        .map(({ id, name, enabled }) => `- [${id}] ${name} (${enabled === false ? 'off' : 'on'})`);
      return lines(
        ['Recipes:', ...recipes.map(recipeLine)],
        own.length && ['The user’s automations:', ...own],
        sequences.length && ['Sequences, for a blank that asks for one:', ...sequences.map(({ id, name }) => `- [${id}] ${name}`)],
      );
    },
  },
  {
    name: 'test_automation',
    description: 'A dry run of an automation: what it would do. Nothing is done.',
    input_schema: inputOf({ id: ruleId }, 'id'),
    presses: [ruleList, dryRunAutomation],
    run: (args, io) => dryRun(io, required(args, 'id')),
  },
  {
    name: 'try_automation_recipe',
    description:
      'Fill a recipe’s blanks, keep it as a draft that is off, and dry-run it. Show the user the result before turn_on_automation.',
    input_schema: inputOf(
      {
        recipe_id: aText('From list_automation_recipes.'),
        blanks: anObject('The blanks by their keys; also name, and approve (ask before it acts).'),
      },
      'recipe_id',
    ),
    presses: [buildRule, saveRule, ruleList, dryRunAutomation],
    async run(args, io) {
      const built = await io.api(buildRule, { recipeId: required(args, 'recipe_id'), blanks: objectOf(args['blanks']) });
      const { rule } = await io.api(saveRule, { op: 'save', rule: await withSequences(io, built.rule) });
      return lines(
        `"${rule.name}" [${rule.id}] is a draft and off; it is dropped after 15 minutes unless it is turned on.`,
        await dryRun(io, rule.id),
      );
    },
  },
  {
    name: 'turn_on_automation',
    description: 'Turn an automation on. From then on it acts by itself, so ask the user first.',
    input_schema: inputOf({ id: ruleId }, 'id'),
    presses: [saveRule, ruleList],
    async run(args, io) {
      const id = required(args, 'id');
      const rule = (await io.api(ruleList, {})).rules.find((one) => one.id === id);
      if (!rule) throw new Error(`no automation with id ${id}. Use list_automation_recipes, or try the recipe again.`);
      await io.api(saveRule, { op: 'save', rule: { ...rule, enabled: true, draft: false } });
      return `"${rule.name}" is on.`;
    },
  },
];
