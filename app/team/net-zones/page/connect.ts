import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, openDialog, select } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { typedAddresses } from '#core/shared/typed-recipients.ts';
import { zoneList } from '#zones/hub/shared/zone.ts';
import { connectZone } from '../shared/net-zone.ts';
import { sayRefused, whilePressed } from './state.ts';

async function invite(dialog: HTMLDialogElement, typed: FormData, pressed: Element | null): Promise<void> {
  const partners = typedAddresses(String(typed.get('partners'))).map((email) => ({ email }));
  const answer = await whilePressed(pressed, ask(connectZone, { srcRecId: String(typed.get('zone')), partners }), 'Inviting…');
  if (!answer.ok) return sayRefused('Not connected', answer);
  dialog.close();
  if (answer.notSent.length)
    on.showToast({ kind: 'warn', title: 'Not everyone was invited', msg: `The invite did not go out to ${answer.notSent.join(', ')}.` });
  else on.showToast({ kind: 'success', title: 'Invited', msg: 'Once they accept, compare the safety code and allow their computer.' });
  await on._zvSharesTab('main');
}

/** Asks which zone to connect, and to whom. */
export async function _zvNzNew(): Promise<void> {
  const list = await ask(zoneList, {});
  if (!list.ok) return sayRefused('Your zones could not be read', list);
  const choices = list.rooms
    .filter(({ teamZone, publishedAt }) => publishedAt && !teamZone)
    .map(({ id, title, entityName }) => ({ value: id, label: [...new Set([title, entityName])].filter(Boolean).join(' · ') || 'Zone' }));
  if (!choices.length)
    return void on.showToast({
      kind: 'info',
      title: 'No zone to connect yet',
      msg: 'Build a zone and press Publish once, then connect it.',
    });
  const dialog = openDialog({
    title: 'Connect a zone in the app',
    width: 460,
    body: html`<p class="nz-quiet">Partners who use zovira work on the page in their own app. It travels sealed between your computers, and every change is signed.</p>
      ${select({ label: 'Zone', name: 'zone', choices })}
      ${field({ label: 'Partners', name: 'partners', hint: 'The addresses they use in zovira, with commas between.', more: { required: true } })}`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Invite', kind: 'primary', more: { type: 'submit' } }),
    ],
  });
  const form = dialog.querySelector('form')!;
  keepsTyped(dialog, () => Boolean(new FormData(form).get('partners')));
  form.addEventListener('submit', (submission) => {
    submission.preventDefault();
    void invite(dialog, new FormData(form), submission.submitter);
  });
}
