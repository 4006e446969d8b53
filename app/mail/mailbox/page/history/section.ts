import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { empty, icon } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { type MailThread, type RecordMail, recordMail } from '../../shared/record-mail.ts';
import { readerOf, showMessage } from './reader.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** The conversations of the Mail page; absent when they could not be read. */
    mailHistory?: readonly MailThread[];
    mailPhotos?: RecordMail['photos'];
    /** Said below the conversations where the record has more mail than is listed. */
    mailCut?: string;
  }
}

let threads: readonly MailThread[] = [];
let photos: RecordMail['photos'] = {};
/** The conversation that is read, by its key; it stays when the page is drawn anew. */
let chosen = '';

function openThread(): MailThread | undefined {
  return threads.find(({ key }) => key === chosen) ?? threads[0];
}

function threadRow({ key, subject, msgs, n, last }: MailThread): Html {
  const isOn = key === openThread()?.key;
  const newest = msgs.at(-1);
  const who = newest?.contactName || newest?.contactEmail || '';
  const isAnswered = newest?.direction === 'outbound';
  const own = { type: 'button', class: 'two', 'data-thread': key, 'aria-pressed': String(isOn), onclick: call('_ehOpen', key) };
  return html`<div class="${isOn ? 'li can-press on' : 'li can-press'}"><button${attributes(own)}>
    <span><span class="cut">${who}</span>${n > 1 && html`<span class="muted">${n}</span>`}<span class="num">${nearDay(last)}</span></span>
    <span>${isAnswered && icon('reply', 'xs')}<span class="cut">${subject}</span></span>
  </button></div>`;
}

function panes(cut: string | undefined): Html {
  const open = openThread();
  return html`<div class="mail-list">${lateRows(threads, threadRow)}${cut && html`<p class="hint">${cut}</p>`}</div><div class="mail-reader">${open && readerOf(open, photos)}</div>`;
}

function showNewest(): void {
  const newest = openThread()?.msgs.at(-1);
  if (newest) void showMessage(newest.id);
}

/** The card mostly stands on a page that doesn't show, and a message costs a request and a frame of its own. */
const looked = new IntersectionObserver((seen) => {
  if (!seen.some(({ isIntersecting }) => isIntersecting)) return;
  looked.disconnect();
  showNewest();
});

function showNewestWhenSeen(root: ParentNode): void {
  looked.disconnect();
  for (const reader of root.querySelectorAll('.mail-reader')) looked.observe(reader);
}

/** Reads a conversation of the open record. */
export function _ehOpen(key: string): void {
  const reader = document.querySelector('.mail-page > .mail-reader');
  chosen = key;
  const open = openThread();
  if (!reader || !open) return;
  for (const row of document.querySelectorAll<HTMLElement>('.mail-list [data-thread]')) {
    const isOn = row.dataset['thread'] === open.key;
    row.ariaPressed = String(isOn);
    row.parentElement?.classList.toggle('on', isOn);
  }
  reader.innerHTML = readerOf(open, photos).text;
  reader.scrollTop = 0;
  showNewest();
}

registerSection({
  type: 'email_history',
  label: 'Mail',
  desc: 'The conversations with the people of the record, and what each of them wrote',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 12, h: 8 },
  tables: ['email', 'email_send'],
  async loadEntity({ type, id }) {
    const [answer] = await Promise.all([ask(recordMail, { type, id }), on._zvCfgEnsure()]);
    if (!('emails' in answer)) return {};
    const { emails, total, photos: mailPhotos } = answer;
    const mailCut = total > emails.length ? `The latest ${emails.length} of ${counted(total, 'email')}. The inbox has the older ones.` : '';
    return { mailHistory: on._zvMailThreads(emails), mailPhotos, mailCut };
  },
  count: ({ mailHistory }) => mailHistory?.length || undefined,
  renderEntity({ mailHistory, mailPhotos = {}, mailCut }) {
    if (!mailHistory) return unread('Mail', 'email_history');
    threads = mailHistory;
    photos = mailPhotos;
    return threads.length ? html`<div class="mail-page">${panes(mailCut)}</div>` : empty({ text: 'No mail with these people yet.' });
  },
  afterRender: (_context, root) => showNewestWhenSeen(root),
});
