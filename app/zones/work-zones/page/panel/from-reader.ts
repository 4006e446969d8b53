// What the reader sent back from the page, and what they have read of it.
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, icon, row } from '#core/page/kit.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { OpenZone } from '../../shared/routes.ts';
import { dayText } from '../../shared/updates.ts';
import { readerName } from './state.ts';

const mostAcks = 6;
const megabyte = 1_048_576;

export const sizeText = (bytes: number): string =>
  bytes >= megabyte ? `${(bytes / megabyte).toFixed(1)} MB` : `${Math.round(bytes / 1024) || Math.ceil(bytes / 1024)} KB`;

function ackTime(at: string): string {
  const time = new Date(at);
  const isToday = time.toDateString() === new Date().toDateString();
  return isToday ? time.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' }) : dayText(at);
}

/** The updates that were marked as read, the newest first. */
export function _zvWorkAcksHtml(zone: Pick<WorkZone, 'acks' | 'name' | 'email' | 'updates'>): Html | '' {
  // Many say the same, such as "1 new note", of different accounts.
  const accounts = new Map(zone.updates?.map(({ id, account }) => [id, account]));
  const read = Object.entries(zone.acks ?? {})
    .map(([id, ack]) => ({ ...ack, account: accounts.get(id) }))
    .filter(({ at }) => at)
    .sort((a, b) => b.at.localeCompare(a.at));
  if (!read.length) return '';
  const who = firstNameOf(zone.name ?? '') || zone.email?.replace(/@.*/, '') || 'them';
  const more = read.length - mostAcks;
  return card({
    title: `Marked as read by ${who} (${read.length})`,
    body: html`${read.slice(0, mostAcks).map(({ at, text, account }) => row({ mark: icon('check', 's'), title: text || 'An update', detail: account, figure: ackTime(at) }))}${more > 0 && html`<p class="hint">and ${more} earlier</p>`}`,
  });
}

export function fromReader(open: OpenZone): Html | '' {
  const { zone, accounts } = open;
  const accountOf = (cid: string): string => accounts.find((one) => one.cid === cid)?.name ?? '';
  const drops = (zone.drops ?? []).toReversed().map(({ h, name, size, cid, at, saved }) => {
    const detail = [sizeText(size), accountOf(cid), saved && 'saved'].filter(Boolean).join(' · ');
    const look = button({ label: saved ? 'View' : 'Preview', small: true, press: call('_wzDropShow', h, cid) });
    const save = !saved && button({ label: 'Save to the account', small: true, kind: 'line', press: call('_wzDropSave', h, cid, element) });
    return row({ mark: icon('paperclip'), title: name, detail, detailFigure: nearDay(at), actions: html`${look}${save}` });
  });
  const proposals = (zone.proposals ?? [])
    .filter(({ status }) => status === 'open')
    .toReversed()
    .map(({ deal, stage, closeDate, note, at, cid }) => {
      const change = [stage && `stage → ${stage}`, closeDate && `close ${dayText(closeDate)}`].filter(Boolean).join(', ');
      return html`<div class="wz-asked"><b>${deal || 'A deal'} — ${change}</b>${note && html`<p>${note}</p>`}
        <p class="sm muted">proposed ${nearDay(at)}${accountOf(cid) && ` · ${accountOf(cid)}`} · a task on the account asks you to apply or pass</p></div>`;
    });
  if (!drops.length && !proposals.length) return '';
  return card({ title: `From ${readerName(open)}`, count: drops.length + proposals.length, body: [...proposals, ...drops] });
}
