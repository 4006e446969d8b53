/** The steps that ready-made rules go through, and the trial that every rule ends with. */
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, type Choice, field, pill, row, select } from '#core/page/kit.ts';
import type { DryRun } from '#outreach/automations/shared/routes.ts';
import type { Rule } from '#outreach/automations/shared/rule.ts';
import type { Blank, Blanks, RecipeOffer } from '../../shared/recipes.ts';
import { _zvsWizKit as kit, type Tile } from '../kit.ts';
import { type AutoState, type Draft, lineUnder, summaryOf } from './state.ts';

type State = AutoState;

const paths: readonly Tile[] = [
  {
    k: 'setup',
    t: 'Set me up',
    sub: 'Pick from ready-made automations, fill in a blank or two, try them, switch them on.',
    icon: 'sparkle',
  },
  { k: 'custom', t: 'Build my own', sub: 'When something happens, to which records, and what to do — step by step.', icon: 'sliders' },
];

export function pathStep({ o }: State): Html {
  const hot = kit.chip('Engagement rules that fit you', call('_zvsAwHotRules'));
  return html`${kit.tiles(on._zvsWizCtx(), paths, o.path, '_zvsAwPath')}
    <p class="hint wiz-beside">Hot leads from clicks, opens and replies have their own walkthrough: ${hot}</p>`;
}

function ruleRow(rule: Rule): Html {
  const { id, name, enabled, runs = 0 } = rule;
  const isOn = enabled !== false;
  return row({
    title: name || summaryOf(rule),
    detail: lineUnder(rule, runs ? `ran ${kit.plural(runs, 'time')}` : ''),
    actions: html`${kit.chip('Edit', call('_zvsAwEdit', id))}${kit.chip(isOn ? 'On' : 'Off', call('_zvsAwToggleRule', id), isOn, isOn ? 'Switch it off' : 'Switch it on')}`,
    more: isOn ? {} : { class: 'li wiz-off' },
  });
}

export function ownRules({ o }: State): Html {
  const on_ = o.rules.filter(({ enabled }) => enabled !== false).length;
  const content = o.rules.length
    ? html`<p class="muted">${kit.plural(o.rules.length, 'automation')}, ${on_} on</p>${o.rules.map(ruleRow)}`
    : html`<p class="muted">None yet — start with a ready-made set.</p>`;
  return kit.card(on._zvsWizCtx(), html`${kit.h2(on._zvsWizCtx(), 'Your automations')}${content}`, 'max-width:900px;margin-top:24px');
}

function recipeTile({ id, title, then, ask, have }: RecipeOffer, isPicked: boolean): Html {
  const badge =
    have &&
    html`<span title="${have.name}">${pill(`You have this${have.enabled ? '' : ' (off)'}`, have.enabled ? 'green' : 'muted')}</span>`;
  return html`<button type="button" aria-pressed="${String(isPicked)}" onclick="${call('_zvsAwPick', id)}">
    <b>${isPicked && '✓ '}${title}</b>${badge}<small>${then}${ask && ' · asks first'}</small>
  </button>`;
}

export function pickStep({ o }: State): Html {
  const groups = o.groups.map(({ key, label }) => {
    const own = o.recipes.filter(({ group }) => group === key);
    const tiles = own.map((recipe) => recipeTile(recipe, o.picks.has(recipe.id)));
    return own.length > 0 && html`<h3 class="wiz-group">${label}</h3><div class="wiz-tiles wide">${tiles}</div>`;
  });
  return html`${groups}`;
}

const named = (rows: readonly { id: string; name: string }[]): Choice[] => rows.map(({ id, name }) => ({ value: id, label: name }));
export const personChoices = ({ lists }: State['o']): Choice[] => [
  { value: '', label: 'Me' },
  ...lists.people.map(({ name }) => ({ value: name, label: name })),
];

function blankControl(recipeId: string, { k, label, kind, optional }: Blank, blanks: Blanks, o: State['o']): Html {
  const given = String(blanks[k] ?? '');
  const pick = (choices: (Choice | string)[]): Html =>
    select({ label, value: given, choices, change: call('_zvsAwBlank', recipeId, k, value) });
  const type = (more: object): Html => field({ label, value: given, input: call('_zvsAwBlank', recipeId, k, value), ...more });
  if (kind === 'number') return type({ type: 'number', more: { min: 0, style: 'max-width:110px' } });
  if (kind === 'stage') return pick([...o.stages]);
  if (kind === 'person') return pick(personChoices(o));
  if (kind !== 'sequence') return type({ more: { style: 'min-width:260px' } });
  if (!o.lists.sequences.length)
    return html`<p class="muted">${label}: No sequences yet${optional && ' — it will just make the task'}</p>
      <p class="hint wiz-beside">${optional ? 'or' : 'First'} ${kit.chip('make one', call('goPanel', 'sequences'))} and come back</p>`;
  return pick([{ value: '', label: optional ? 'No sequence — just the task' : 'Pick a sequence…' }, ...named(o.lists.sequences)]);
}

export function blanksStep({ o }: State): Html {
  const blocks = [...o.picks].map(([id, blanks]) => {
    const recipe = o.recipes.find((one) => one.id === id);
    if (!recipe) return '';
    const controls = recipe.blanks.map((blank) => blankControl(id, blank, blanks, o));
    const ask = checkbox({
      label: 'Ask me before it acts — matches wait in Automations for your OK',
      checked: blanks['approve'] === true,
      change: call('_zvsAwBlank', id, 'approve', checked),
    });
    // A next step at one stage is none at another.
    const stage = o.rules.find((rule) => rule.id === recipe.have?.id)?.trigger?.stage;
    const twice =
      recipe.have?.enabled === true &&
      (!stage || !blanks['stage'] || stage === blanks['stage']) &&
      html`<p class="soon">“${recipe.have.name}” does this already: with both on, each acts. Leave this out, or switch that one off.</p>`;
    return html`<section class="wiz-block"><b>${recipe.title}</b>${twice}${controls.length ? controls : kit.help('Nothing to fill in.')}${ask}</section>`;
  });
  return html`${blocks}`;
}

function sweepWords({ count, wouldMerge = [], wouldAsk = [], askFirst }: DryRun): string {
  const changes = count ?? wouldMerge.length + wouldAsk.length;
  if (!changes) return 'nothing to do today — the book is clean for this one';
  return `${kit.plural(changes, 'change')} it would make${askFirst ? ', each waiting for your OK' : ''}`;
}

function verdict({ error, test }: Draft): Html {
  if (error) return html`<p class="soon"><b>${error}</b></p>`;
  if (!test) return html``;
  if ('error' in test)
    return html`<p class="muted">The dry run did not answer (${test.error}) — it is saved and will run all the same.</p>`;
  if (test.sweep) return html`<p><b>Dry run over your whole book:</b> ${sweepWords(test)}. Nothing was changed.</p>`;
  const { sample, note, wouldRun, actions = [], sampleNote, gates = [] } = test;
  if (!sample) return html`<p class="muted">${note || 'Nothing to try it on yet — it starts working when the first one comes in.'}</p>`;
  const says = wouldRun
    ? html`<b class="ok">it would fire</b> — ${actions.join(' · ')}`
    : html`<b class="soon">it would not fire for them</b>`;
  const passes = gates.map(
    ({ pass, label }, at) => html`${at > 0 && ' · '}<span class="${pass ? 'ok' : 'late'}">${pass ? '✓' : '✗'} ${label}</span>`,
  );
  return html`<p>Tried on <b>${sample.who}</b> <span class="muted">(${on._autoWords.kindOf(sample.type)})</span>: ${says}</p>
    ${sampleNote && html`<p class="muted">${sampleNote}</p>`}${passes.length > 0 && html`<p>${passes}</p>`}
    <p class="muted">Nothing was done — this is what a real one would do.</p>`;
}

export function tryStep({ o }: State): Html {
  const one = (draft: Draft, at: number): Html => {
    const { title, rule, keep, error } = draft;
    const chip = o.path === 'setup' && !error && kit.chip(keep ? '✓ Turn on' : 'Left out', call('_zvsAwKeep', at), keep);
    return html`<section class="${keep || error ? 'wiz-block' : 'wiz-block wiz-off'}">
      <div class="row"><b class="grow">${title}</b>${chip}</div>
      ${rule && html`<p class="muted">${lineUnder(rule)}</p>`}${verdict(draft)}
    </section>`;
  };
  return html`${o.drafts.map(one)}`;
}
