/** The address at which the agent answers waiting questions from a phone. Whoever has it answers as the agent, so it shows only when it is asked for. */
import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { agentLink } from '../../shared/buyer-zone.ts';
import { byId } from '../zone-edit/find.ts';

export async function _agentLink(rotate: boolean, pressed: HTMLButtonElement): Promise<void> {
  const host = byId('agConsole');
  if (!host) return;
  const lines = ['The address you are using now stops working straight away — open the new one on your phone.'];
  if (rotate && !(await showConfirm('Rotate the link?', lines, 'Rotate'))) return;
  pressed.disabled = true;
  host.textContent = 'Asking…';
  const answer = await ask(agentLink, { rotate });
  pressed.disabled = false;
  if (!answer.ok) {
    host.innerHTML = html`<p class="late" role="alert">${answer.error || 'could not get the link'}</p>`.text;
    return;
  }
  const end = html`${button({ label: 'Copy', small: true, press: call('_agentCopy') })}${button({ label: 'Rotate', small: true, kind: 'danger', press: call('_agentLink', true, element) })}`;
  const hint = 'Every question that waits on your Rudi Zadus, to answer from your phone. Whoever has this address answers as you.';
  host.innerHTML = field({ label: 'Your console', value: answer.url, end, hint, more: { id: 'agConsoleUrl', readonly: true } }).text;
  if (rotate) on.showToast({ kind: 'success', title: 'Rotated', msg: 'The old address stopped working.' });
}

export async function _agentCopy(): Promise<void> {
  const box = byId<HTMLInputElement>('agConsoleUrl');
  if (!box) return;
  if (await copyText(box.value)) on.showToast({ kind: 'success', title: 'Copied', msg: 'Open it on your phone and keep the tab.' });
  else box.select();
}
