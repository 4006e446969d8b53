import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import {
  _briefFactKey,
  allowFact,
  factText,
  pruneBrief,
  readFact,
  recordIdOf,
  sourceOf,
  untagged,
  type AccountBrief,
  type Fact,
} from '../../shared/account-brief.ts';
import { _briefRerender } from './refresh.ts';

const obsolete = 'Mark this obsolete — removes it and keeps it out of future rebuilds';

function oneFact(brief: AccountBrief, fact: Fact): Html {
  const text = factText(fact);
  const { lead, rest } = readFact(text);
  const prune = {
    type: 'button',
    class: 'prune',
    title: obsolete,
    'aria-label': obsolete,
    'data-fact': text,
    onclick: call('_briefPruneFact', recordIdOf(brief), element),
  };
  return html`<li title="${sourceOf(brief.meta?.[_briefFactKey(text)])}">${lead && html`<b>${lead}</b>`}${rest}<button${attributes(prune)}>${icon('close', 'xs')}</button></li>`;
}

const mostFacts = 8;

/** A list of the brief under its label; nothing for an empty one. */
export function factList(brief: AccountBrief, label: string, facts: readonly Fact[] = []): Html | '' {
  return facts.length ? html`<h4>${label}</h4><ul>${facts.slice(0, mostFacts).map((fact) => oneFact(brief, fact))}</ul>` : '';
}

/** Asks, and takes the fact that the control names out of the brief for good. */
export async function _briefPruneFact(recordId: string, control: HTMLButtonElement): Promise<void> {
  const fact = control.dataset['fact'] ?? '';
  if (!fact) return;
  const later = 'It is removed now and kept out of future rebuilds. You can undo this later from the brief’s suppressed list.';
  if (!(await on.showConfirm('Mark this obsolete?', [`“${untagged(fact)}”`, later], 'Mark obsolete'))) return;
  const rest = atWork(control, '…');
  const answer = await ask(pruneBrief, { companyId: recordId, fact });
  rest();
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not remove', msg: answer.error });
  on.showToast({ kind: 'success', title: 'Marked obsolete', msg: 'Removed and kept out of rebuilds.' });
  await _briefRerender();
}

export async function _briefAllowFact(recordId: string, fact: string): Promise<void> {
  const answer = await ask(allowFact, { companyId: recordId, fact });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not change the brief', msg: answer.error });
  on.showToast({ kind: 'success', title: 'Allowed again', msg: 'The next Update or Rebuild may bring it back.' });
  await _briefRerender();
}
