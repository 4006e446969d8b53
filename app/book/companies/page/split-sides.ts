import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { splitCompany } from '../shared/split.ts';

export async function splitSides(companyId: string, name: string): Promise<void> {
  const lines = [
    'There will be two accounts, one for work and one for life. Each gets the mail that came to the mailboxes of its side, and new mail follows.',
    'Mail whose mailbox isn’t known stays here, and so do people, notes and deals.',
  ];
  if (!(await showConfirm(`Split ${name} in two?`, lines, 'Split'))) return;
  const answer = await ask(splitCompany, { companyId });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Nothing was split', msg: answer.error });
  const { twinId, side, moved } = answer;
  on.showToast({
    kind: 'success',
    title: `${name} is on both sides now`,
    msg: `${counted(moved, 'message or order', 'messages and orders')} moved to the ${side} side.`,
    actionLabel: 'Open that account',
    onclickJs: call('_openEntityPage', 'company', twinId),
  });
  await on._openEntityPage('company', companyId);
}
