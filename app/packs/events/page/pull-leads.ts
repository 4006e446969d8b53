import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import { pullLeads } from '../shared/web-routes.ts';

/** Looks at once for what the forms of the user's website sent. */
export async function _leadsPull(button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  const answer = await ask(pullLeads, {});
  button.disabled = false;
  if (!answer.ok) return void on.showToast({ kind: 'warning', title: 'Nothing was pulled', msg: answer.error });
  on.showToast({
    kind: 'success',
    title: answer.landed ? `${counted(answer.landed, 'new lead')} from your website` : 'Nothing new from your website',
  });
}
