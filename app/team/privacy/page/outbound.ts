import './outbound.css';
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, figure, openTable, pageHead, rowsOf, type Column } from '#core/page/kit.ts';
import { showTogether } from '#core/page/show-together.ts';
import { outboundLog, type EgressEntry } from '#core/shared/outbound.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import './screens.ts';
import { _zvPrivacyMount } from './requests.ts';

const words = localFormat(undefined, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit', second: '2-digit' });
const figures = new Intl.NumberFormat();

function outcome({ status, error }: EgressEntry): Html {
  if (status && status < 400) return figure(status);
  return html`<span class="late" title="${error}">${error || status || 'No answer'}</span>`;
}

const columns: Column<EgressEntry>[] = [
  { key: 'at', label: 'When', width: 190, write: ({ at }) => figure(words.format(new Date(at))) },
  { key: 'why', label: 'Why', width: 270, write: ({ why }) => html`<b title="${why}">${why}</b>` },
  {
    key: 'host',
    label: 'Where to',
    width: 260,
    write: ({ method, host, path = '' }) => html`<span title="${method} ${host}${path}">${host}<span class="muted">${path}</span></span>`,
  },
  { key: 'bytes', label: 'Bytes sent', width: 90, end: true, write: ({ bytes }) => figure(figures.format(bytes)) },
  { key: 'ms', label: 'Took', width: 90, end: true, write: ({ ms }) => figure(`${figures.format(ms)} ms`) },
  { key: 'status', label: 'Answer', width: 140, write: outcome },
];

/** Shows where requests from this computer went, the newest first. */
export async function openOutbound(place: HTMLElement): Promise<void> {
  const answer = await ask(outboundLog, {});
  if (!answer.ok) throw new Error(answer.error);
  const { entries } = answer;
  const written = card({
    title: 'What left this computer',
    count: entries.length,
    actions: button({ label: 'Refresh', icon: 'refresh', small: true, press: call('goPanel', 'privacy') }),
    body: html`<p>Your records are kept here. Each request over the web is noted with its reason, the latest 500 below. Mail that your own mail server takes is in the inbox, under Sent.</p><div id="privLog"></div>`,
  });
  const before = place.querySelector('#privLog')?.closest('.card');
  // The requests of people above it stay as they were left.
  if (before) before.outerHTML = written.text;
  else place.innerHTML = html`${pageHead({ title: 'Privacy' })}${written}`.text;
  const log = place.querySelector<HTMLElement>('#privLog');
  const rows = rowsOf(entries.map((entry, at) => ({ ...entry, id: String(at) })));
  if (log) openTable(log, { label: 'Requests', columns, rows, empty: html`No request over the web yet.` });
  const requests = _zvPrivacyMount();
  if (!before) void showTogether(place, requests);
}
