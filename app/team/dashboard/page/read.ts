// How the dashboard shows a summary, an AI's read and the list of calls. Nothing here asks the server.
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { card, empty, figure, icon, pill, row, sectionHead } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { CallRow, CallsPanel, KeyAccount } from '../shared/calls.ts';
import type { AiRead } from '../shared/routes.ts';

export const dayOf = (at: number): string => (at ? nearDay(new Date(at)) : '');

/** An account, which opens where it is on file. */
export function account(name: string, id?: string): Html {
  if (!name) return html`<span class="muted">(no account)</span>`;
  return id
    ? html`<button type="button" class="td-open strong" onclick="${call('openCompanyById', id)}">${name}</button>`
    : html`<b>${name}</b>`;
}

export function listBlock(title: string, items: readonly string[], tone = ''): Html | '' {
  return items.length
    ? html`<div class="td-block"><h4 class="${tone}">${title}</h4><ul>${items.map((item) => html`<li>${item}</li>`)}</ul></div>`
    : '';
}

const tones: { readonly [start: string]: string } = { 'next steps': 'td-good', objections: 'soon', highlights: '' };

/** Plain lines as headings, bullets and paragraphs, whichever way a recorder or an AI wrote them. */
export function _tdClSummary(text: string, isAi = false): Html | '' {
  const parts: Html[] = [];
  let bullets: string[] = [];
  const endList = (): void => {
    if (bullets.length) parts.push(html`<ul>${bullets.map((bullet) => html`<li>${bullet}</li>`)}</ul>`);
    bullets = [];
  };
  for (const line of text.split('\n').map((each) => each.trim())) {
    const rule = Object.keys(tones).find((start) => line.toLowerCase().startsWith(start));
    if (!line) endList();
    else if (line.startsWith('•') || line.startsWith('- ')) bullets.push(line.slice(1).trim());
    else if (rule !== undefined) {
      endList();
      const colon = line.indexOf(':');
      parts.push(html`<h4 class="${tones[rule]}">${colon < 0 ? line : line.slice(0, colon)}</h4>`);
      if (colon < 0 || !line.slice(colon + 1).trim()) continue;
      const items = line.slice(colon + 1).split(' · ');
      bullets = items.map((item) => item.replace(/^[\s·•–—-]+/, '').trim()).filter(Boolean);
      endList();
    } else {
      endList();
      parts.push(html`<p>${line}</p>`);
    }
  }
  endList();
  if (!parts.length) return '';
  return html`<div class="td-summary">${isAi && html`<h4>✨ AI meeting evaluation</h4>`}${parts}</div>`;
}

function provenance({ label, runAt, generatedAt, sources = 0, model, stored }: AiRead, word: string): Html {
  const at = runAt || generatedAt;
  const ran = at ? new Date(at).toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' }) : 'just now';
  return html`<p class="hint">${[label || 'AI read', `Ran ${ran}`, `${counted(sources, word)} read`, model].filter(Boolean).join(' · ')}${stored === false && html` <span class="soon">· not stored</span>`}</p>`;
}

export function _zvTeamReadHtml(read: AiRead): Html {
  const { headline, evaluation, keyAccounts = [], highlights = [], nextSteps = [] } = read;
  const accounts = keyAccounts.map(
    ({ account: name, companyId, status }) => html`<li>${account(name, companyId)}${status && ` — ${status}`}</li>`,
  );
  return html`<div class="td-read">${headline && html`<p class="strong">${headline}</p>`}${evaluation && html`<p>${evaluation}</p>`}
    ${accounts.length > 0 && html`<div class="td-block"><h4>Key accounts</h4><ul>${accounts}</ul></div>`}
    <div class="td-pair">${listBlock('What to know', highlights)}${listBlock('What to do', nextSteps, 'td-good')}</div>${provenance(read, 'source')}</div>`;
}

export function _tdAiReadHtml(read: AiRead): Html {
  if (read.v === 2) return _zvTeamReadHtml(read);
  const { evaluation = '', highlights = [], nextSteps = [] } = read;
  const sections = [
    highlights.length > 0 && `\nHighlights: ${highlights.join(' · ')}`,
    nextSteps.length > 0 && `\nNext steps: ${nextSteps.join(' · ')}`,
  ];
  return html`${_tdClSummary([evaluation, ...sections.filter(Boolean)].join('\n'), true)}${provenance(read, 'item')}`;
}

/** One call or meeting with its whole recap. */
export function callRow(each: CallRow): Html {
  const {
    company,
    companyId,
    title,
    type,
    logged,
    at,
    rep,
    durationMs,
    summary,
    nextSteps,
    customerActions,
    objections,
    openPricing,
    highlights,
  } = each;
  const minutes = durationMs ? `${Math.max(1, Math.round(durationMs / 60_000))} min` : '';
  const none = `No recap was recorded for this ${type}${logged ? ' — it was logged as done with no outcome written.' : '.'}`;
  const isAskable = each.recorded && !each.mine && each.eid;
  return html`<article class="td-call">
    <header><span class="cut">${account(company, companyId)}</span> <span class="cut">· ${title}</span>${pill(type === 'meeting' ? 'Meeting' : 'Call', 'muted')}${logged && pill('Logged', 'muted')}
      <span class="grow"></span><span class="num muted">${[dayOf(at), rep, minutes].filter(Boolean).join(' · ')}</span>
      ${isAskable && html`<button type="button" class="btn small" title="Ask ${rep} for the recording" onclick="${call('_tdAskRecording', each.eid)}">${icon('phone', 's')}Ask for the recording</button>`}</header>
    ${summary ? _tdClSummary(summary) : html`<p class="muted">${none}</p>`}
    <div class="td-pair">${listBlock('Next steps', nextSteps, 'td-good')}${listBlock('The customer owes', customerActions)}${listBlock('Objections', objections, 'soon')}</div>
    ${openPricing && html`<div class="td-block"><h4>Pricing still open</h4><p>${openPricing}</p></div>`}
    ${highlights.length > 0 && html`<details><summary>Highlights (${highlights.length})</summary><ul>${highlights.map((item) => html`<li>${item}</li>`)}</ul></details>`}
  </article>`;
}

const statBlock = (label: string, value: string | number, sub = ''): Html =>
  html`<div class="td-stat"><span>${label}</span>${figure(value)}${sub && html`<small>${sub}</small>`}</div>`;

function keyAccount({ company, companyId, n, lastAt, reps, openItems, objections, pricing }: KeyAccount): Html {
  const open = [openItems > 0 && `${openItems} open`, objections > 0 && counted(objections, 'objection'), pricing && 'pricing open'].filter(
    Boolean,
  );
  return row({
    title: account(company, companyId),
    detail: [...open, reps.join(', ')].filter(Boolean).join(' · '),
    figure: String(n),
    detailFigure: dayOf(lastAt),
  });
}

/** The key accounts on top, then every conversation; `scope` names whose they are. */
export function _zvTeamCallsHtml(panel: CallsPanel, scope = ''): Html {
  const { what, total, calls, meetings, minutes, withSummary, nextSteps, customerActions, objections, keyAccounts, rows, shown } = panel;
  if (!total) return empty({ text: `No ${what}${scope && ` by ${scope}`} in this time.` });
  const figures = html`<div class="td-stats">${statBlock('Conversations', total, `${counted(calls, 'call')}, ${counted(meetings, 'meeting')}`)}
    ${statBlock('With a recap', withSummary)}${minutes > 0 && statBlock('Minutes', minutes)}${statBlock('Next steps', nextSteps)}
    ${statBlock('The customer owes', customerActions)}${statBlock('Objections', objections)}</div>`;
  return html`${figures}${keyAccounts.length > 0 && card({ title: 'Key accounts', body: keyAccounts.map(keyAccount) })}
    ${sectionHead({ title: `The latest ${what}`, count: shown })}${lateRows(rows, callRow, 10)}`;
}
