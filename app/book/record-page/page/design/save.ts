import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import { saveCardDesign } from '#book/records/shared/type-routes.ts';
import { noteDesign } from '../band/design.ts';
import type { Designing } from './state.ts';

/** Stores an arrangement, or that there is none, and shows the open record so. The designer stays open where that fails. */
async function store({ type }: Designing, cardLayout: CardDesign | null, title: string, msg: string): Promise<void> {
  const answer = await ask(saveCardDesign, { type, cardLayout });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not save', msg: answer.error });
  noteDesign(type, answer.cardLayout);
  on.showToast({ kind: 'success', title, msg });
  on._clClose();
  await on._entityDetailRefresh();
}

export async function _clSave(): Promise<void> {
  const designing = on._clS;
  if (designing) await store(designing, designing.L, 'Card saved', `The ${designing.label} card is arranged.`);
}

/** Goes back to the plain card, once the user has agreed to lose the arrangement. */
export async function _clReset(): Promise<void> {
  const designing = on._clS;
  if (!designing) return;
  const isSure = await showConfirm(`Go back to the plain field grid for ${designing.label}?`, ['Your arrangement is discarded.'], 'Reset');
  if (isSure) await store(designing, null, 'Reset', 'Back to the default grid.');
}
