import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { startContract } from '../shared/transaction.ts';

/** Opens the contract that an accepted offer became; the first press writes it. */
export async function _offerContract(offerId: string, pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(startContract, { offerId });
  pressed.disabled = false;
  if (!answer.ok) return on._bzFail('Contract', answer.error);
  await on._openEntityPage('transaction', answer.id);
}
