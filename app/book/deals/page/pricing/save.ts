import { ask } from '#core/page/ask.ts';
import type { Refused } from '#core/shared/route.ts';
import { headingOf } from '../../shared/metric-lines.ts';
import { saveAnswers, saveMetrics } from '../../shared/pricing-routes.ts';
import { answerInputs, answersIn } from './rows.ts';
import { _pmTyped } from './unsaved.ts';

/** Runs a save behind its button, and tells what came of it in the line beside; what was typed stays. */
async function saved<Answer extends { ok: true }>(
  button: HTMLButtonElement,
  line: string,
  save: Promise<Answer | Refused>,
  done: (answer: Answer) => string,
): Promise<void> {
  button.disabled = true;
  const answer = await save;
  button.disabled = false;
  const place = document.getElementById(line);
  if (!place) return;
  place.textContent = answer.ok ? done(answer) : answer.error || 'save failed';
  place.className = answer.ok ? 'pm-said ok' : 'pm-said late';
}

export async function _pmProductSave(id: string, button: HTMLButtonElement): Promise<void> {
  const text = document.querySelector<HTMLTextAreaElement>(`#${CSS.escape(`pmProdTa_${id}`)}`);
  if (!text) return;
  const typed = text.value;
  await saved(button, `pmProdMsg_${id}`, ask(saveMetrics, { productId: id, metrics: typed.split('\n') }), ({ metrics = [] }) => {
    text.defaultValue = typed;
    _pmTyped(id);
    return `Saved — ${metrics.filter((line) => headingOf(line) === undefined).length} metrics`;
  });
}

/** Saves the answers that were changed here: the buyer may have given others since the card was drawn. */
export function _pmOppSave(id: string, button: HTMLButtonElement): Promise<void> {
  const values = answersIn(answerInputs().filter(({ value, defaultValue }) => value !== defaultValue));
  return saved(button, `pmOppMsg_${id}`, ask(saveAnswers, { opportunityId: id, values, source: 'seller' }), () => {
    for (const input of answerInputs()) input.defaultValue = values[input.dataset['k'] ?? ''] ?? input.defaultValue;
    _pmTyped(id);
    return 'Saved';
  });
}

/** Enter saves the answers, from any of them. */
export function _pmOppKey(pressed: KeyboardEvent): void {
  if (pressed.key !== 'Enter') return;
  pressed.preventDefault();
  (pressed.target as Element).closest('.form')?.nextElementSibling?.querySelector('button')?.click();
}
