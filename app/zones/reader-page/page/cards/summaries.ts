// What the seller's app wrote about the account: calls, the brief, the days to the target date.
import { attributes, html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import { daysUntil } from '#day/calendar/shared/due.ts';
import type { CallLogRow } from '#zones/hub/shared/blocks.ts';
import type { ShownBrief } from '#zones/hub/shared/component.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { embedUrl } from '../../shared/links.ts';
import { withoutMarks } from '../../shared/markdown.ts';
import { fullDay } from '../base/dates.ts';
import { chip, fold, labelledList, outLink, type Content, type Markup } from '../base/markup.ts';
import { mediaHtml } from './media.ts';

function summaryLine(line: string): Html {
  if (line.length >= 20 || !/^(?:highlights|next steps)/i.test(line)) return html`<p>${line}</p>`;
  return html`<h4 class="zp-label" style="--tint:var(${/^next/i.test(line) ? '--good' : '--ink'})">${line.split(':')[0]}</h4>`;
}

export function clSummaryHtml(text: string = '', isAi: boolean = false): Markup {
  // A list of texts is a run of bullets.
  const parts: (Html | string[])[] = [];
  let bullets: string[] | undefined;
  // Recorders of meetings give their notes as Markdown, and Word makes a dash of a hyphen.
  const lines = text.split('\n').map((one) => withoutMarks(one.trim()));
  for (const line of lines) {
    const bullet = /^(?:•|[-–*] )(.*)/.exec(line)?.[1];
    if (bullet === undefined) {
      bullets = undefined;
      if (line) parts.push(summaryLine(line));
    } else if (bullets) bullets.push(bullet.trim());
    else parts.push((bullets = [bullet.trim()]));
  }
  if (!parts.length) return '';
  const body = parts.map((part) =>
    Array.isArray(part) ? html`<ul class="zp-list">${part.map((one) => html`<li>${one}</li>`)}</ul>` : part,
  );
  return isAi ? html`<div class="zp-panel"><b>✨ AI meeting evaluation</b>${body}</div>` : html`<div class="zp-stack">${body}</div>`;
}

/** An entry of a call log; the first, which is the newest, starts open. */
export function callEntry({ id, title, at, summary, ai, url, pw }: CallLogRow, position: number, more?: Content): Html {
  const pill = ai ? chip('✨ AI summary') : summary && chip('Meeting summary');
  const recording = url && (embedUrl(url) ? mediaHtml(url) : outLink(url, '▶ Listen to the recording'));
  const password = pw && html`<p class="zp-secret">Recording password — <b>${pw}</b></p>`;
  const head = html`<b>${title || 'Call'}</b>${pill}<span class="zp-side">${fullDay(at?.slice(0, 10))}</span>`;
  return fold(head, [clSummaryHtml(summary, ai), recording, password, more], { 'data-call': id, 'data-key': id, open: position === 0 });
}

/** A short lead before a colon stands out; an address is never split at its scheme, and a time not at its minutes. */
function briefItem(item: string): Content {
  const [, lead, rest = ''] = /^([^:]{1,60}:)(?!\/\/|(?<=\d:)\d)(.*)/s.exec(item.trim()) ?? [];
  return lead ? html`<b>${lead}</b> ${rest.trim()}` : item.trim();
}

export function briefHtml(brief: Partial<ShownBrief>): Html {
  const plain = '#4b5068';
  const lists: [string, Content[] | undefined, string][] = [
    ['What they do', brief.whatTheyDo?.map(briefItem), plain],
    ['Their priorities', brief.priorities?.map(briefItem), '#0891b2'],
    ['Tech', brief.tech?.map(briefItem), plain],
    ['Buying signals', brief.signals?.map(briefItem), '#d97706'],
    ['Risks', brief.risks?.map(briefItem), '#dc2626'],
    [
      'People',
      brief.people?.map(({ name, title }) => html`<b>${name}</b>${title && html`<span class="zp-note"> — ${title}</span>`}`),
      '#7c3aed',
    ],
    ['What changed', brief.timeline?.map(({ date = '', what }) => html`<b>${fullDay(date.slice(0, 10)) || date}</b> · ${what}`), plain],
  ];
  const prose = brief.summary?.replace(/^Update \d{4}-\d\d-\d\d:\s*/i, '');
  return html`<div class="zp-panel"><b>✨ Account brief</b><p class="zp-lines">${prose}</p>${lists.map(([label, items, colour]) => labelledList(label, items?.slice(0, 8), colour))}</div>`;
}

export function renderGoal({ goal }: ZonePayload): Markup {
  const days = daysUntil(goal?.date);
  if (!goal || Number.isNaN(days)) return '';
  const distance = days === 0 ? 'today' : `${counted(Math.abs(days), 'day')} ${days < 0 ? 'past' : 'out'}`;
  const tone = days < 0 ? 'late' : days <= 7 ? 'soon' : undefined;
  return html`<div class="zp-goal"${attributes({ title: goal.label })}><p class="zp-label">Target date</p><b>${fullDay(goal.date)}</b> ${chip(distance, tone)} <small>${goal.label}</small></div>`;
}
