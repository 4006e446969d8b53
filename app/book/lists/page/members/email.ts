import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { listRecipients } from '../../shared/member-routes.ts';
import { search } from './state.ts';

/** Opens a mail to everybody on the list. They stand in Bcc, for they may not know each other. */
export async function _lmEmail(pressed: HTMLButtonElement): Promise<void> {
  const rest = atWork(pressed, 'Email');
  const answer = await ask(listRecipients, { recordId: search._lmState?.recId ?? '' });
  rest();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The list could not be read', msg: answer.error });
  const { addresses, leftOut } = answer;
  const msg = leftOut.map(({ name, why }) => `${name}: ${why}`).join(', ');
  if (!addresses.length) return void showToast({ kind: 'warning', title: 'Nobody on this list can be written to', msg });
  if (leftOut.length) showToast({ kind: 'info', title: `${counted(leftOut.length, 'person', 'people')} left out`, msg });
  await on._mailCompose({ mode: 'new', bcc: addresses.join(', '), kind: 'oneoff' });
}
