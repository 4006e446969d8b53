import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import { expectedEvents, tellOfEnd } from '../../shared/routes.ts';

export const wantNoMail = (names: readonly string[]): string =>
  `${names.join(', ')} can’t be emailed: they want no mail, or have no address. Tell them another way.`;
export const emailing = (count: number): string => (count ? `Emailing ${counted(count, 'guest')}` : 'No guest was emailed');

/** Asks whether the guests of events that are about to be deleted should hear of it. */
export async function offerToTell(type: string, ids: readonly string[]): Promise<void> {
  const answer = await ask(expectedEvents, { type, ids: [...ids] });
  if (!answer.ok || !answer.events.length) return;
  const { events } = answer;
  const who = counted(
    events.reduce((sum, { guests }) => sum + guests, 0),
    'guest',
  );
  const lines = [`They registered for ${events.map(({ name }) => `“${name}”`).join(', ')}.`];
  if (!(await on.showConfirm(`Email ${who} that it is called off?`, lines, 'Email them and delete', 'Only delete'))) return;
  let told = 0;
  const untold: string[] = [];
  for (const { recordId } of events) {
    const done = await ask(tellOfEnd, { recordId });
    if (done.ok) {
      told += done.told;
      untold.push(...(done.untold ?? []));
    } else on.showToast({ kind: 'warning', title: 'The guests were not told', msg: done.error });
  }
  if (untold.length) on.showToast({ kind: 'warning', title: emailing(told), msg: wantNoMail(untold) });
  else if (told) on.showToast({ kind: 'success', title: emailing(told), msg: 'The emails leave with the next scheduled ones.' });
}
