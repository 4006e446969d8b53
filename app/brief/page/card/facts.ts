import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { _briefFactKey, factText, readFact, sourceOf, type AccountBrief, type Fact } from '../../shared/account-brief.ts';
import { neighbours } from '../neighbours.ts';

const obsolete = 'Mark this obsolete — removes it and keeps it out of future rebuilds';

function oneFact(brief: AccountBrief, fact: Fact): Html {
  const text = factText(fact);
  const { lead, rest } = readFact(text);
  const prune = { type: 'button', class: 'prune', title: obsolete, 'aria-label': obsolete, 'data-fact': text, onclick: call('_briefFactPrune', brief.id, element) };
  return html`<li title="${sourceOf(brief.meta?.[_briefFactKey(text)])}">${lead && html`<b>${lead}</b>`}${rest}${neighbours._briefPruneFact && html`<button${attributes(prune)}>${icon('close', 'xs')}</button>`}</li>`;
}

const mostFacts = 8;

/** A list of the brief under its label; nothing for an empty one. */
export function factList(brief: AccountBrief, label: string, facts: readonly Fact[] = []): Html | '' {
  return facts.length ? html`<h4>${label}</h4><ul>${facts.slice(0, mostFacts).map((fact) => oneFact(brief, fact))}</ul>` : '';
}

export function _briefFactPrune(recordId: string, control: Element): void {
  neighbours._briefPruneFact?.(recordId, control);
}
