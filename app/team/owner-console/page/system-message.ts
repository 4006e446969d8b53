import { ask, noServer } from '#core/page/ask.ts';
import { isTicked, say, typed } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, checkbox, field, iconButton, select, textArea } from '#core/page/kit.ts';
import { rewrite, wasTouched } from '#core/page/rewrite.ts';
import type { SystemMessage } from '../shared/config.ts';
import { setSystemMessage, systemMessage } from '../shared/owner-routes.ts';
import { isLockedOut, ownerAsk } from './console/owner-ask.ts';

export let _sysMsg: SystemMessage | null = null;
export let _sysMsgOwner: boolean = false;

const link = (address: string): Html | false =>
  /^https?:\/\//i.test(address) && html` <a href="${address}" target="_blank" rel="noopener">Read more</a>`;

function editor(message: SystemMessage | null): Html {
  const { title = '', body = '', link: address = '', level = 'info', active = true } = message ?? {};
  return html`<details class="sysmsg-edit"${message ? html`` : html` class="muted"`}>
    <summary>${message ? (active ? 'Change what every install shows here' : 'Not shown at the moment') : 'Tell every install something'}</summary>
    ${field({ label: 'Title', value: title, over: true, more: { id: 'symTitle' } })}${textArea({ label: 'Text', value: body, rows: 2, over: true, more: { id: 'symBody' } })}
    ${field({ label: 'Link', value: address, over: true, more: { id: 'symLink', placeholder: 'https://' } })}
    ${select({
      label: 'Kind',
      value: level,
      over: true,
      choices: [
        { value: 'info', label: 'News' },
        { value: 'success', label: 'Good news' },
        { value: 'warning', label: 'Warning' },
      ],
      more: { id: 'symLevel' },
    })}
    ${checkbox({ label: 'Show it', checked: active, more: { id: 'symActive' } })}
    <div class="row">${button({ label: 'Save', small: true, press: call('_sysMsgSave') })}<span id="symMsg" class="says" role="status"></span></div>
  </details>`;
}

const readKey = 'zovira_system_message_read';
/** By its words, so that a changed message shows again. */
const markOf = ({ title, body, link }: SystemMessage): string => JSON.stringify([title, body, link]);

/** Puts the message away, in every window of this browser. */
export function _sysMsgDismiss(): void {
  if (_sysMsg) keep(readKey, markOf(_sysMsg));
  void _renderSystemMessage();
}
addEventListener('storage', ({ key }) => void (key === readKey && _renderSystemMessage()));

export function _sysMsgCardHtml(message: SystemMessage | null, isOwner: boolean): Html {
  const wasRead = !isOwner && message && kept(readKey) === markOf(message);
  const shown =
    message?.active &&
    !wasRead &&
    (message.title || message.body) &&
    html`<div class="sysmsg ${message.level}" role="status">
      <p class="grow"><small>From zovira</small> <b>${message.title}</b> ${message.body}${link(message.link)}</p>
      ${!isOwner && iconButton({ label: 'Put this message away', icon: 'close', small: true, press: call('_sysMsgDismiss') })}
    </div>`;
  return html`${shown}${isOwner && editor(message)}`;
}

/** Shows what the maker tells everybody, on the home page. */
export async function _renderSystemMessage(): Promise<void> {
  if (!document.getElementById('dashSysMsgSlot')) return;
  const answer = await ask(systemMessage, {});
  const slot = document.getElementById('dashSysMsgSlot');
  // While the server is away, what was told still stands.
  if (!slot || (!answer.ok && answer.error === noServer)) return;
  if (!answer.ok) return slot.replaceChildren();
  _sysMsg = answer.message;
  _sysMsgOwner = answer.owner === true;
  // The owner may be writing there.
  rewrite(slot, _sysMsg || _sysMsgOwner ? _sysMsgCardHtml(_sysMsg, _sysMsgOwner) : html``);
}

export async function _sysMsgSave(): Promise<void> {
  const level = (typed('symLevel') || 'info') as SystemMessage['level'];
  say('symMsg', 'Saving…');
  const sent = { title: typed('symTitle'), body: typed('symBody'), link: typed('symLink'), level, active: isTicked('symActive') };
  const answer = await ownerAsk(setSystemMessage, sent);
  if (answer.ok) {
    wasTouched(document.getElementById('dashSysMsgSlot'));
    return _renderSystemMessage();
  }
  const error = isLockedOut(answer) ? 'Unlock the owner dashboard first.' : answer.status ? answer.error : 'network error';
  say('symMsg', error || 'Failed.', 'late');
}
