// The builder's blocks as cards.
import { attributes, html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import type { Block, BlockRow, CallLogRow, InspectionRow } from '#zones/hub/shared/blocks.ts';
import type { PublishedComponent } from '#zones/hub/shared/component.ts';
import { titleOf } from '#zones/hub/shared/tabs.ts';
import { _linkDomain } from '../../shared/links.ts';
import { quotePanelHtml } from '../acts/forms.ts';
import { fullDay } from '../base/dates.ts';
import {
  _linkify,
  chip,
  dotted,
  fold,
  line,
  mdHtml,
  meter,
  noteLine,
  outLink,
  picture,
  portrait,
  table,
  tile,
  type Content,
  type Markup,
} from '../base/markup.ts';
import { homesSection } from '../homes/homes.ts';
import { cardInner } from './card.ts';
import { casesHtml, documentsHtml, heldDocuments, quoteDocHtml } from './documents.ts';
import { linksHtml, mediaHtml, pageEmbedHtml } from './media.ts';
import { briefHtml, callEntry, clSummaryHtml } from './summaries.ts';

function componentData({ kind, data = {}, summary }: PublishedComponent): Content {
  const { groups = [], columns = [], rows = [], items = [], brief, text } = data;
  if (kind === 'summary') return brief ? briefHtml(brief) : mdHtml(text || summary);
  // A long group comes in parts of one name.
  const scores = [...new Set(groups.map(({ label }) => label))].map((label) => {
    const metrics = groups.flatMap((one) => (one.label === label ? one.metrics : []));
    const all = metrics.map(
      ({ label: caption, value, score }) =>
        html`<div><b>${value}</b><small>${caption}</small>${typeof score === 'number' && meter(score)}</div>`,
    );
    return html`<p class="zp-label">${label}</p><div class="zp-figures">${all}</div>`;
  });
  const listings = items.map(({ title, subtitle, image, url, meta = [] }) => {
    const inner = html`${picture(image, 'zp-cover')}<span class="zp-tile-words"><b>${title}</b> ${subtitle} <small>${dotted(...meta)}</small></span>`;
    return tile(url, inner);
  });
  return [noteLine(summary), scores, table(columns, rows), listings.length > 0 && html`<div class="zp-grid">${listings}</div>`];
}

/** How the seller put it on the record tells its reader nothing. */
const ownWays = new Set(['Manual', 'Import', 'Imported report']);

function component(one: PublishedComponent): Html {
  return html`<div class="zp-stack">${line(html`<b>${one.title}</b>`, dotted(!ownWays.has(one.provider) && one.provider, fullDay(one.generatedAt)))}${componentData(one)}</div>`;
}

function about({ name, tagline, blurb, site = '', location, logo, embed, embedHeight, examples }: Block): Content {
  const address = wholeAddress(site);
  const facts = dotted(location, address && outLink(address, _linkDomain(address)));
  return [
    html`<div class="zp-row">${portrait(logo, 'zp-logo')}<div><b>${name}</b>${noteLine(tagline)}${noteLine(facts)}</div></div>`,
    mdHtml(blurb),
    casesHtml(examples),
    embed && pageEmbedHtml({ title: name, url: address, height: embedHeight }),
  ];
}

function inspection(row: InspectionRow): Content {
  const { item, homeLabel, when, who, result, note, items = [], url, pages } = row;
  const outcomes = new Map([
    ['clear', chip('Clear', 'good')],
    ['items', chip('Items to review', 'soon')],
    ['major', chip('Major findings', 'late')],
  ]);
  return [
    line([dotted(html`<b>${item || 'General home'}</b>`, homeLabel), ' ', outcomes.get(result ?? '')], dotted(who, fullDay(when)), note),
    items.map(({ section, severity, ratingLabel, text }) =>
      line(section, chip(ratingLabel || severity, severity === 'major' ? 'late' : undefined), text),
    ),
    Boolean(url || pages?.length) && documentsHtml([row]),
  ];
}

/** A busy account has months of them, and on a phone the reader's own tools stand below. */
const daysOpen = 7;

/** The days of an account, on a Work Zone; the latest stand first. */
function logDays(days: Block['log'] = []): Content {
  const drawn = days.map(({ day, items = [] }) => [
    html`<h4 class="zp-label">${fullDay(day)}</h4>`,
    items.map(({ k, t, x, ai, n }) => line(html`<b>${t}</b> ${ai && chip('✨ AI')}`, dotted(k, n && `×${n}`), mdHtml(x))),
  ]);
  const earlier = drawn.slice(daysOpen);
  return [drawn.slice(0, daysOpen), earlier.length > 0 && fold(`Earlier (${counted(earlier.length, 'day')})`, earlier)];
}

/** What a Work Zone adds under a call. */
export type CallExtra = (call: CallLogRow) => Content;

function inside(block: Block, underCall?: CallExtra): Content {
  const { kind, body, note, role, url, calls = [] } = block;
  const rows = block.rows?.length ? block.rows : ((block.items ?? []) as BlockRow[]);
  const ofHomes = kind.startsWith('bz_') ? homesSection(block) : undefined;
  if (ofHomes !== undefined) return ofHomes;
  const entries = (): Content => calls.map((call, at) => callEntry(call, at, underCall?.(call)));
  switch (kind) {
    case 'overview':
    case 'section':
    case 'calllog':
      return [noteLine(role && `For ${role}`), noteLine(note && _linkify(note)), mdHtml(body), logDays(block.log), entries()];
    case 'notes':
      return [noteLine(note), /^\s*•/m.test(body ?? '') ? clSummaryHtml(body) : mdHtml(body)];
    case 'links':
    case 'video':
      return [mdHtml(body), url && mediaHtml(url), rows.length > 0 && linksHtml(rows), noteLine(note)];
    case 'docs':
      return [mdHtml(body), documentsHtml(rows), noteLine(note)];
    case 'cases':
      return [mdHtml(body), casesHtml(rows), noteLine(note)];
    case 'component':
      return ((block.items ?? []) as PublishedComponent[]).map(component);
    case 'bz_inspections':
      return rows.map(inspection);
    case 'about':
      return about(block);
    case 'pricing':
      // Without a price there may still be a quote to ask for.
      return [cardInner(block), !block.rows?.length && [quoteDocHtml(block.quoteLabel), quotePanelHtml(block)]];
    case 'schedule':
      return cardInner({ ...block, slots: block.slots ?? rows.map(({ label = '' }) => label).filter(Boolean) });
    default:
      return [cardInner(block), logDays(block.log), entries()];
  }
}

function blockCard(block: Block, underCall?: CallExtra): Markup {
  try {
    const inner = html`${inside(block, underCall)}${heldDocuments(block.docs)}`;
    const marks = { 'data-key': block.id ?? titleOf(block), 'data-block-title': block.title, 'data-calls': block.callIds?.join(' ') };
    return inner.text ? html`<section class="zp-card"${attributes(marks)}><h3>${titleOf(block)}</h3>${inner}</section>` : '';
  } catch (failure) {
    // One block that can't be read must not take the zone with it.
    console.error('[room] a block could not be drawn:', failure);
    return html`<section class="zp-card">${noteLine('This part could not be shown.')}</section>`;
  }
}

export function renderBlocks(blocks: readonly Block[], underCall?: CallExtra): Html {
  return html`${blocks.map((block) => blockCard(block, underCall))}`;
}
