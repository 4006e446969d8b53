/** The lane's two columns: the replies that wait, and the open one with the answer below it. */
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, pill, tryAgain, waitingRows } from '#core/page/kit.ts';
import { linked } from '#core/page/linked.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import type { ReplyWaiting } from '#day/briefs/shared/reply-triage.ts';
import { readable } from '#mail/mailbox/shared/reading/plain-body.ts';
import { byId } from '../lists/frame.ts';
import { filesOf } from '../reader/views.ts';
import { state, current } from './state.ts';

const clock = localFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

export function timeOf(at: string | undefined): string {
  const time = new Date(at ?? '');
  return Number.isNaN(time.getTime()) ? (at ?? '') : clock.format(time);
}

function itemHtml(item: ReplyWaiting, at: number): Html {
  const { name, from, categoryLabel, company, snippet, subject, date } = item;
  const isOn = at === state.idx;
  const own = {
    type: 'button',
    class: isOn ? 'li bk on' : 'li bk',
    'aria-current': isOn ? 'true' : undefined,
    onclick: call('_zvRLGo', at),
  };
  return html`<button${attributes(own)}><span class="two">
    <span><span class="cut">${name || from}</span><span class="num">${on._triageDateFmt(date).replace(' ago', '')}</span></span>
    <span><span class="cut">${[categoryLabel || 'Reply', company].filter(Boolean).join(' · ')} — ${snippet || subject}</span></span>
  </span></button>`;
}

export function drawList(): void {
  const { items, total, idx, error } = state;
  const again = button({
    label: 'Refresh',
    icon: 'refresh',
    small: true,
    press: call('_zvRLRefresh'),
    more: { title: 'Read the queue again' },
  });
  const none = error
    ? empty({ text: error, action: tryAgain(call('_zvRLRefresh')), alert: true })
    : state.hasRead
      ? empty({ text: 'Inbox zero. No replies need you right now.' })
      : waitingRows({ rows: 8 });
  rewriteInto(
    'zvRLList',
    html`<header class="mhead"><b class="strong">Replies</b>${items.length > 0 && html`<span class="num muted">${idx + 1} of ${total}</span>`}<span class="grow"></span>${again}</header>
      <div class="rl-items">${items.length ? items.map(itemHtml) : none}</div>`,
  );
  byId('zvRLList')?.querySelector('.on')?.scrollIntoView({ block: 'nearest' });
}

export function say(text: string, isFailure = false): void {
  const line = byId('zvRLStatus');
  if (line) Object.assign(line, { textContent: text, className: isFailure ? 'rl-status late' : 'rl-status muted' });
}

export const focusBox = (): void => byId('zvRLText')?.focus();

/** The reading column of a reply, with its box. */
function readingHtml({ id, name, from, subject, company, categoryLabel, date }: ReplyWaiting): Html {
  const box = {
    id: 'zvRLText',
    'data-for': id,
    rows: 7,
    'aria-label': `Reply to ${name || from}`,
    placeholder: `Reply to ${name || from}…`,
    oninput: call('_zvRLTyped', value),
  };
  const act = (label: string, key: string, press: ReturnType<typeof call>): Html =>
    button({ label, small: true, press, more: { title: `${label} (${key})` } });
  return html`<header class="mhead zvR-head">
      <span class="two"><h2 class="zvR-subj cut">${subject || '(no subject)'}</h2><span class="zvR-meta"><span class="cut">${name} &lt;${from}&gt;${company && ` · ${company}`}</span><time>${timeOf(date)}</time></span></span>
      ${pill(categoryLabel || 'Reply', 'muted')}
    </header>
    <div id="zvRLBody" class="rl-body" tabindex="0" role="region" aria-label="Message" data-links-of="${firstAddress(from)}"></div>
    <div class="zvMsgvBox rl-answer">
      <textarea${attributes(box)}></textarea>
      <p id="zvRLNote" class="rl-note muted sm"></p>
      <div class="row">
        ${button({ label: 'Done', small: true, press: call('_zvRLDone'), more: { title: 'Done (E)' } })}
        ${act('Snooze', 'S', call('_zvRLSnooze', element))}
        ${act('More', '⋯', call('_zvRLMore', element))}
        <span id="zvRLStatus" class="rl-status muted grow" role="status"></span>
        ${button({ label: 'Draft', icon: 'sparkle', disabled: state.busy, press: call('_zvRLDraft'), more: { id: 'zvRLDraft', title: 'Have a reply drafted (R)' } })}
        ${button({ label: 'Send', kind: 'primary', disabled: state.busy, press: call('_zvRLSend'), more: { id: 'zvRLSend', title: 'Send (Ctrl or ⌘ + Enter)' } })}
      </div>
    </div>`;
}

export function drawReading(): void {
  const place = byId('zvRLRead');
  const item = current();
  if (!place) return;
  if (!item) return place.replaceChildren();
  const { id, snippet } = item;
  // What comes while somebody types must not take the box from under them.
  if (byId('zvRLText')?.dataset['for'] !== id) {
    const hadFocus = document.activeElement?.id === 'zvRLText';
    place.innerHTML = readingHtml(item).text;
    if (hadFocus) focusBox();
  }
  const message = state.msg?.id === id ? state.msg : undefined;
  const body = message && (message.bodyText || message.body || snippet);
  rewriteInto(
    'zvRLBody',
    body === undefined ? waitingRows({ rows: 3, marks: false }) : html`${linked(readable(body, false))}${message && filesOf(message)}`,
  );
  const [box, text] = [byId<HTMLTextAreaElement>('zvRLText'), state.text[id] ?? ''];
  if (box && box.value !== text) box.value = text;
  byId('zvRLNote')!.textContent = state.note[id] ?? '';
}

/** While something is on its way, nothing else is sent or done; afterwards the line no longer says so. */
export function setBusy(busy: boolean): void {
  state.busy = busy;
  if (!busy) say('');
  for (const id of ['zvRLSend', 'zvRLDraft']) byId(id)?.toggleAttribute('disabled', busy);
}
