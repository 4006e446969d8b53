import { html, type Html } from '#core/page/html.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { dealMoney } from '#book/deals/shared/money.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { untagged, type AccountBrief, type Milestone } from '../../shared/account-brief.ts';
import type { DealStory } from '../../shared/deal-story.ts';
import { factList } from './facts.ts';

const mostShown = 8;

function event({ date = '', what }: Milestone): Html {
  return html`<div>${date && html`<b class="num">${nearDay(date) || date}</b> · `}${untagged(what)}</div>`;
}

/** What changed, the newest first; the older events stand behind their number. */
export function story(events: readonly Milestone[]): Html | '' {
  if (!events.length) return '';
  const sorted = events.toSorted((a, b) => (b.date ?? '').localeCompare(a.date ?? ''));
  const isLong = sorted.length > mostShown;
  const older =
    isLong &&
    html`<details class="story"><summary><span>All ${sorted.length} ▾</span><span>Fewer ▴</span></summary>${sorted.slice(mostShown).map(event)}</details>`;
  return html`<h4>What changed${isLong && ` · ${sorted.length} milestones`}</h4>${sorted.slice(0, mostShown).map(event)}${older}`;
}

/** What the brief knows of one deal. */
export function dealBlock(brief: AccountBrief, { deal, priorities, signals, risks, timeline }: DealStory<AnyRecord>): Html {
  const [stage, amount, close] = [firstText(deal, 'stage'), firstText(deal, 'amount'), firstText(deal, 'closeDate')];
  const facts = [stage, dealMoney(amount), close && `close ${nearDay(close) || close}`].filter(Boolean).join(' · ');
  const known = [
    factList(brief, 'Priorities', priorities),
    factList(brief, 'Buying signals', signals),
    factList(brief, 'Risks', risks),
    story(timeline),
  ];
  const none = html`<p class="muted">Nothing in the brief about this deal yet.</p>`;
  return html`<section class="deal"><h3>Deal · ${firstText(deal, 'name', 'title') || '(unnamed deal)'}</h3><p class="muted">${facts}</p>${known.some(Boolean) ? known : none}</section>`;
}
