// What became of the event's mails, within its card of emails.
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, pill, row } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { type EventMailLog, type IssueGroup, type LoggedSend, mailLog, type MailOutcome } from '../../shared/mail-log.ts';
import { addBetween } from './emails.ts';

const chips: Record<MailOutcome, [label: string, tone: 'muted' | 'green' | 'amber' | 'red']> = {
  left: ['Left company', 'red'],
  bounced: ['Bounced', 'red'],
  delayed: ['Delayed', 'amber'],
  ooo: ['Out of office', 'amber'],
  clicked: ['Clicked', 'green'],
  opened: ['Opened', 'green'],
  sent: ['Sent', 'muted'],
};
/** By the block's id: its list of sends is open. */
const opened = new Set<string>();
const blockId = (id: string): string => `evMailLog_${id.replace(/[^\w-]/g, '')}`;

interface Tile {
  label: string;
  value: number;
  under?: string;
  hint: string;
  tone?: 'red' | 'amber' | 'green';
}

function tilesOf({ counts, recipients, registered, registeredTotal, queued }: EventMailLog): Tile[] {
  const { sent, delivered, opened: seen, clicked, scanned, bounced, left, ooo, delayed } = counts;
  const rate = (part: number, base: number, of: string): string => (base ? `${Math.round((part / base) * 100)}% ${of}` : '');
  const bySecurity = scanned
    ? ` — ${counted(scanned, 'message')} had links opened by the recipient’s mail security instead; those are not counted`
    : '';
  const all: (Tile | false)[] = [
    {
      label: 'Sent',
      value: sent,
      under: recipients > 0 ? counted(recipients, 'person', 'people') : '',
      hint: 'Emails sent for this event, across all its sequences',
    },
    {
      label: 'Delivered',
      value: delivered,
      under: rate(delivered, sent, 'of sent'),
      hint: 'Accepted by the receiving mail server (sent minus bounced)',
    },
    {
      label: 'Opened',
      value: seen,
      under: rate(seen, delivered, 'of delivered'),
      hint: 'At least one open by a person (opens within seconds of the send are image proxies and are not counted)',
    },
    {
      label: 'Clicked',
      value: clicked,
      under: rate(clicked, delivered, 'of delivered'),
      hint: `At least one tracked link clicked by a person${bySecurity}`,
    },
    {
      label: 'Registered',
      value: registered,
      under: rate(registered, recipients, 'of people emailed'),
      hint: `People these emails reached who registered for the event (${registeredTotal} registered in all)`,
      tone: 'green',
    },
    bounced > 0 && {
      label: 'Bounced',
      value: bounced,
      under: rate(bounced, sent, 'of sent'),
      hint: 'Rejected by the receiving server: no such address, or access denied',
      tone: 'red',
    },
    left > 0 && {
      label: 'Left company',
      value: left,
      hint: 'An automatic reply said the person is no longer there; marked inactive, sends stopped',
      tone: 'red',
    },
    ooo > 0 && {
      label: 'Out of office',
      value: ooo,
      hint: 'Automatic away replies; the sends wait or shift past the return date',
      tone: 'amber',
    },
    delayed > 0 && {
      label: 'Delayed',
      value: delayed,
      hint: 'The receiving server deferred delivery; it retries on its own',
      tone: 'amber',
    },
    { label: 'Queued', value: queued, under: 'still to go', hint: 'Steps waiting their turn, paced by the send schedule' },
  ];
  return all.filter((tile) => tile !== false);
}

const chipOf = (status: MailOutcome): Html => pill(...chips[status]);
const open = (contactId: string) => (contactId ? { press: call('_openEntityPage', 'contact', contactId) } : {});

function issueRow({ name, company, count, addresses, why, code, step, latestAt, status, contactId }: IssueGroup): Html {
  const tries = count > 1 ? ` · ${count} attempts${addresses.length > 1 ? `, ${addresses.length} addresses tried` : ''}` : '';
  const reason = why.replace(/\s+/g, ' ').slice(0, 180);
  return row({
    title: html`<span class="cut"><b>${name || addresses[0]}</b>${phrase(' · ', company)}${tries}${phrase(' — ', step)}</span>`,
    detail: reason && phrase('', code, ' · ') + reason,
    actions: html`<span class="muted">${on._trackAgo(latestAt)}</span> ${chipOf(status)}`,
    ...open(contactId),
  });
}

function sendRow({ name, to, company, step, subject, opens, at, status, contactId }: LoggedSend): Html {
  return row({
    title: html`<span class="cut"><b>${name || to}</b>${phrase(' · ', company)}${phrase(' — ', step || subject)}${opens > 0 && ` · ${counted(opens, 'open')}`}</span>`,
    actions: html`<span class="muted">${on._trackAgo(at)}</span> ${chipOf(status)}`,
    ...open(contactId),
  });
}

function daysHtml({ days }: EventMailLog): Html | '' {
  const most = Math.max(...days.map(({ sent }) => sent), 1);
  if (days.length < 2) return '';
  const bar = ({ day, sent }: EventMailLog['days'][number]): Html =>
    html`<span title="${day}: ${counted(sent, 'email')}" style="height:${Math.max(1, Math.round((sent / most) * 28))}px"></span>`;
  return html`<div class="event-days" role="img" aria-label="Emails by day">${days.map(bar)}</div>`;
}

function draw(log: EventMailLog, id: string): Html {
  const isOpen = opened.has(id);
  const tile = ({ label, value, under, hint, tone }: Tile): Html =>
    html`<div title="${hint}"><span class="muted">${label}</span><b${attributes({ style: tone && `color:var(--${tone})` })}>${value}</b><span class="muted">${under}</span></div>`;
  const cut = log.counts.sent > log.sent.length ? html`<p class="muted">…and ${log.counts.sent - log.sent.length} more</p>` : '';
  return html`<div class="event-tiles">${tilesOf(log).map(tile)}</div>
    ${daysHtml(log)}${log.issueGroups.map(issueRow)}
    ${log.sent.length > 0 && button({ label: isOpen ? 'Hide log' : 'Show log', small: true, press: call('_evMailLogToggle', id, element) })}
    <div data-evmaillist${isOpen ? '' : html` hidden`}>${log.sent.map(sendRow)}${cut}</div>`;
}

export async function _evMailLogFill(type: string, id: string): Promise<void> {
  if (!document.getElementById(blockId(id))) return;
  const answer = await ask(mailLog, { type, id, limit: 150 });
  const block = document.getElementById(blockId(id));
  if (!block) return;
  if (!answer.ok) return void (block.textContent = 'Delivery log unavailable.');
  try {
    block.innerHTML = draw(answer, id).text;
  } catch (error) {
    block.textContent = `Delivery view failed: ${error instanceof Error ? error.message : String(error)}`;
  }
}

export function _evMailLogToggle(id: string, pressed: Element): void {
  const list = document.getElementById(blockId(id))?.querySelector<HTMLElement>('[data-evmaillist]');
  if (!list) return;
  list.hidden = !list.hidden;
  if (list.hidden) opened.delete(id);
  else opened.add(id);
  pressed.textContent = list.hidden ? 'Show log' : 'Hide log';
}

addBetween(({ type = 'event', id = '' }) => {
  if (!id) return '';
  // The card never waits for the log.
  setTimeout(() => void _evMailLogFill(type, id));
  return html`<div id="${blockId(id)}" class="event-log">Reading the delivery log…</div>`;
});
