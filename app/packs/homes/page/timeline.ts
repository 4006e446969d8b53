/** The milestones of a home under contract: where each stands at a glance, its day and state changed in place. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { openMenu, pill } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { packCards } from '../shared/pack-cards.ts';
import {
  changeMilestone,
  isClosed,
  isOpen,
  milestonesOf,
  type Milestone,
  type MilestoneStatus,
  type Transaction,
} from '../shared/transaction.ts';
import './timeline.css';

const card = 'transaction_timeline';
const leaveMs = 150;

type Tone = 'green' | 'muted' | 'red' | 'amber' | 'text';
/** How a milestone stands, in words and a colour. */
export function _txMsTone({
  status,
  date,
  days,
  overdue,
}: Pick<Milestone, 'status' | 'date' | 'days' | 'overdue'>): [words: string, tone: Tone] {
  if (status === 'done') return ['Done', 'green'];
  if (status === 'cleared') return ['Cleared', 'green'];
  if (status === 'waived') return ['Waived', 'muted'];
  if (!date) return ['No date', 'muted'];
  if (overdue) return [`${Math.abs(days)}d overdue`, 'red'];
  // Nothing is due any more once the contract fell through.
  if (days < 0) return [`${-days}d ago`, 'muted'];
  if (days === 0) return ['Today', 'amber'];
  return [`In ${days}d`, days <= 2 ? 'amber' : 'text'];
}

/** Saves what changed of a milestone; its chip is dimmed until the timeline stands anew. */
export async function _txMs(
  id: string,
  key: string,
  patch: { date?: string; status?: MilestoneStatus },
  chip?: HTMLElement,
): Promise<void> {
  if (chip) chip.style.opacity = '0.5';
  try {
    const answer = await ask(changeMilestone, { id, key, ...patch });
    if (!answer.ok) throw new Error(answer.error || 'could not save');
    await on._reRerenderPage();
  } catch (error) {
    if (chip) chip.style.opacity = '';
    on._bzFail('Timeline', error);
  }
}

/**
 * Puts a date field in the chip's place; leaving it or Escape changes nothing. The calendar opens for whoever pressed with the mouse:
 * it takes all keys, and Enter would pick today in place of the day that is typed.
 */
export function _txMsDate(id: string, key: string, current: string, chip: HTMLElement): void {
  if (!chip?.isConnected || chip.dataset['editing']) return;
  chip.dataset['editing'] = '1';
  const input = Object.assign(document.createElement('input'), { type: 'date', value: current, className: 'num' });
  input.setAttribute('aria-label', 'Day');
  const isByKey = chip.matches(':focus-visible');
  let isBack = false;
  const putBack = (): void => {
    if (isBack) return;
    isBack = true;
    delete chip.dataset['editing'];
    input.replaceWith(chip);
  };
  input.addEventListener('change', () => {
    const day = input.value.trim();
    putBack();
    if (day && day !== current) void _txMs(id, key, { date: day }, chip);
  });
  input.addEventListener('keydown', (press) => {
    if (press.key !== 'Escape') return;
    press.stopPropagation();
    putBack();
    chip.focus();
  });
  input.addEventListener('blur', () => setTimeout(putBack, leaveMs));
  chip.replaceWith(input);
  input.focus();
  if (isByKey) return;
  try {
    input.showPicker();
  } catch {
    // Without a press of the user's own the picker stays shut, and the day is typed.
  }
}

/** Offers the states that a milestone can take. */
export function _txMsState(id: string, key: string, isContingency: boolean, chip: HTMLElement): void {
  const states: [label: string, status: MilestoneStatus][] = [
    ['Open', ''],
    ['Done', 'done'],
    ...(isContingency
      ? ([
          ['Cleared', 'cleared'],
          ['Waived', 'waived'],
        ] as [string, MilestoneStatus][])
      : []),
  ];
  openMenu(
    chip,
    states.map(([label, status]) => ({ label, run: () => _txMs(id, key, { status }, chip) })),
    'How it stands',
  );
}

function chipHtml(id: string, milestone: Milestone, fellThrough: boolean): Html {
  const { key, label, date, contingency, status } = milestone;
  const [words, tone] = fellThrough && !status ? (['Off', 'muted'] as const) : _txMsTone(milestone);
  const day = date ? new Date(`${date}T12:00`).toLocaleDateString('en-US', { month: 'short', day: 'numeric' }) : 'Set a day';
  return html`<li><span>${label}</span>
    <button type="button" class="num" aria-label="${label}: ${day}. Change the day" onclick="${call('_txMsDate', id, key, date, element)}">${day}</button>
    <button type="button" aria-label="${label}: ${words}. Change the state" onclick="${call('_txMsState', id, key, contingency, element)}">${pill(words, tone)}</button></li>`;
}

packCards.add(card);
registerSection({
  type: card,
  label: 'Timeline',
  desc: 'What happens between the contract and the keys, and when',
  defaultSize: { w: 7, h: 3 },
  fits: ['transaction'],
  tables: ['transaction'],
  renderEntity({ id, record }) {
    const fellThrough = !isOpen(record) && !isClosed(record);
    return html`<ol class="tx-line">${milestonesOf(record as unknown as Transaction).map((one) => chipHtml(id, one, fellThrough))}</ol>`;
  },
});
