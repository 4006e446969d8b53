/** The row of a message, or of a conversation that its newest message heads. */
import { call, event } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { avatar, iconButton, type IconKey } from '#core/page/kit.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { flagControl } from '../actions/flags.ts';
import { _inboxArrow, _inboxDomColor, _zvMsgPersonOf, _zvRowClipHtml } from '../conversation/handlers.ts';
import { partyLabel } from '../conversation/identity.ts';
import { photoOf } from '../conversation/identity.ts';
import { inbox } from '../state.ts';
import { _inboxFmtDT, labelOf } from './loaded.ts';
import { isPicked } from './selection.ts';

/** A button that shows while the pointer or the keyboard is on its row. */
export const rowAction = (label: string, key: IconKey, press: Call): Html =>
  iconButton({ label, icon: key, small: true, press, more: { tabindex: -1 } });

export function rowClasses(states: Record<string, boolean | undefined>): string {
  return ['li bk', ...Object.keys(states).filter((name) => states[name])].join(' ');
}

function labelHtml(domain: string, account = ''): Html {
  const renamed = Object.hasOwn(inbox._zvCfgCache?.domainLabels ?? {}, domain);
  const label = (!renamed && account) || labelOf(domain);
  return html`${label && html`<span class="inb-label cut" style="--p:${_inboxDomColor(domain).c}">${label}</span>`}`;
}

/** Those who don't see the bold name hear it. */
export const unreadWord = (isUnread: boolean | undefined): Html => html`${isUnread && html`<span class="unseen">Unread</span>`}`;

function actionsOf(head: InboxMessage, ids: string[]): Html {
  const csv = ids.join(',');
  return html`${head.done ? rowAction('Not done', 'undo', call('_inboxDoneIds', csv, false)) : rowAction('Done', 'check', call('_inboxDoneIds', csv, true))}
    ${head.archived ? rowAction('Back to inbox', 'inbox', call('_inboxArchiveIds', ids, false)) : rowAction('Archive', 'archive', call('_inboxArchiveIds', ids, true))}
    ${rowAction('Delete', 'trash', call('_inboxDeleteIdsCsv', csv))}`;
}

/** A row of the flat list; `messages` come with the one that heads it first. */
export function flatRow(messages: readonly [InboxMessage, ...InboxMessage[]], account: string | undefined): Html {
  const [head] = messages;
  const ids = messages.map(({ id }) => id);
  const { name, email } = _zvMsgPersonOf(head);
  const picked = isPicked(head.id);
  const isUnread = messages.some(({ unread }) => unread);
  const own = {
    id: `inbmc_${head.id}`,
    class: rowClasses({ new: isUnread, on: ids.includes(inbox._inboxOpenMsgId), picked }),
    'data-rowid': head.id,
    'data-rowsel': ids.join(','),
  };
  const box = { checked: picked, value: ids.join(','), 'aria-label': `Select ${head.subject || name}` };
  return html`<div${attributes(own)}>
    <label class="inb-pick">${avatar({ name, picture: photoOf(email) })}<input type="checkbox" class="chk" tabindex="-1" data-flatsel${attributes(box)} /></label>
    <span class="two">
      <span>${unreadWord(isUnread)}<span class="cut">${partyLabel(head)}</span>${ids.length > 1 && html`<span class="inb-n">${ids.length}</span>`}${labelHtml(domainOf(email), account)}${head.relay && html`<span class="muted sm">${head.relay}</span>`}<span class="num">${_inboxFmtDT(head.at)}</span></span>
      <span>${_inboxArrow(head)}<span class="cut grow"><span class="inb-subject">${head.subject || '(no subject)'}</span> ${head.snippet}</span>${_zvRowClipHtml(head)}${flagControl(messages.find(({ flagColor }) => flagColor) ?? head)}</span>
    </span>
    <span class="inb-acts">${actionsOf(head, ids)}</span>
  </div>`;
}

/** A card in the list of one bucket's messages. */
export function messageCard(message: InboxMessage): Html {
  const { id, subject, at, snippet, unread } = message;
  const { name } = _zvMsgPersonOf(message);
  const own = {
    id: `inbrow_${id}`,
    class: rowClasses({ new: unread, on: id === inbox._inboxOpenMsgId }),
    'data-rowid': id,
    'data-rowsel': id,
    onclick: call('_inboxCardOpen', event, id),
  };
  return html`<div role="listitem"${attributes(own)}>
      <input type="checkbox" class="chk inbck" value="${id}" aria-label="Select ${subject || name}" />
      <span class="two">
        <span>${unreadWord(unread)}${_inboxArrow(message)}<button type="button" class="cut">${subject || '(no subject)'}</button><span class="num">${_inboxFmtDT(at)}</span></span>
        <span><span class="cut grow">${name}: ${snippet}</span>${_zvRowClipHtml(message)}${flagControl(message)}</span>
      </span>
      <span class="inb-acts">
        ${rowAction('Set this', 'building', call('_inboxCardFile', event, id))}${rowAction('Summarize', 'sparkle', call('_inboxSummarize', id))}${actionsOf(message, [id])}
      </span>
    </div>
    <div id="sum_${id}" class="inb-sum"></div>`;
}
