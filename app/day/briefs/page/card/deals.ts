import { html, type Html } from '#core/page/html.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _fmtApply } from '#book/records/shared/card-field.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { _briefFactKey, factText, type AccountBrief, type Fact, type Milestone } from '../../shared/account-brief.ts';
import { factList } from './facts.ts';

const mostShown = 8;

function event({ date = '', what }: Milestone): Html {
  return html`<div>${date && html`<b class="num">${nearDay(date) || date}</b> · `}${what}</div>`;
}

/** What changed on a deal, the newest first; the older events stand behind their number. */
function story(events: readonly Milestone[]): Html | '' {
  if (!events.length) return '';
  const sorted = events.toSorted((a, b) => (b.date ?? '').localeCompare(a.date ?? ''));
  const isLong = sorted.length > mostShown;
  const older =
    isLong &&
    html`<details class="story"><summary><span>All ${sorted.length} ▾</span><span>Fewer ▴</span></summary>${sorted.slice(mostShown).map(event)}</details>`;
  return html`<h4>What changed${isLong && ` · ${sorted.length} milestones`}</h4>${sorted.slice(0, mostShown).map(event)}${older}`;
}

/** What the brief knows of one deal. */
export function dealBlock(brief: AccountBrief, deal: AnyRecord): Html {
  const about = (facts: readonly Fact[] = []): Fact[] =>
    facts.filter((fact) => brief.meta?.[_briefFactKey(factText(fact))]?.deal === deal.id);
  const { priorities, signals, risks, milestones, timeline = [] } = brief;
  const events = (milestones?.length ? milestones : timeline).filter((one) => one.deal === deal.id);
  const [stage, amount, close] = [firstText(deal, 'stage'), firstText(deal, 'amount'), firstText(deal, 'closeDate')];
  const facts = [stage, amount && _fmtApply('currency', amount), close && `close ${nearDay(close) || close}`].filter(Boolean).join(' · ');
  const known = [
    factList(brief, 'Priorities', about(priorities)),
    factList(brief, 'Buying signals', about(signals)),
    factList(brief, 'Risks', about(risks)),
    story(events),
  ];
  const none = html`<p class="muted">Nothing in the brief about this deal yet.</p>`;
  return html`<section class="deal"><h3>Deal · ${firstText(deal, 'name', 'title')}</h3><p class="muted">${facts}</p>${known.some(Boolean) ? known : none}</section>`;
}
