import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { figure, iconButton, pill, row, stage } from '#core/page/kit.ts';
import type { DealRating } from '#outreach/engagement/shared/relationship-routes.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { dealMoney } from '../../shared/money.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { listedCloseDay, isLost, isOpen, isWon, OPP_STAGES } from '../../shared/stages.ts';

/** How far a deal has come: five ticks, and its stage in a word. */
function stageOf(deal: Opportunity): Html {
  const word = deal.stage || 'Prospecting';
  if (isWon(deal)) return stage(deal.contractEndDate ? 'Contract ended' : 'Won', 5, deal.contractEndDate ? 'lost' : 'won');
  if (isLost(deal)) return stage('Lost', 5, 'lost');
  return stage(word, OPP_STAGES.indexOf(word) + 1);
}

function closeOf(deal: Opportunity): Html | '' {
  const day = listedCloseDay(deal);
  const isLate = isOpen(deal) && day < _zvTodayLocal();
  return day && figure(nearDay(day), isLate ? 'late' : '');
}

/** By close date; `none` stands for a missing one. */
const byClose =
  (none: string, direction: 1 | -1) =>
  (a: Opportunity, b: Opportunity): number => {
    const [day, other] = [listedCloseDay(a) || none, listedCloseDay(b) || none];
    return day === other ? 0 : day < other ? -direction : direction;
  };

/** Open deals first, the next to close at the top; then the closed ones, the latest first. */
export function inOrder(deals: readonly Opportunity[]): Opportunity[] {
  const { open = [], closed = [] } = Object.groupBy(deals, (deal) => (isOpen(deal) ? 'open' : 'closed'));
  return [...open.toSorted(byClose('9', 1)), ...closed.toSorted(byClose('', -1))];
}

function tipOf({ stage: word }: Opportunity, rating: DealRating | undefined): string | undefined {
  return rating && `Grade ${rating.grade}, ${rating.score} of 100. ${on._oppStatusLabel(rating.score, word) ?? ''}`.trim();
}

export function dealRow(deal: Opportunity, rating?: DealRating, isReadOnly = false): Html {
  const name = deal.name || deal.title || 'Opportunity';
  const more = iconButton({ label: `More about ${name}`, icon: 'more', small: true, press: call('_entityOppMenu', element, deal.id) });
  const grade = rating && isOpen(deal) && html`<b class="muted" title="${tipOf(deal, rating)}">${rating.grade}</b>`;
  return row({
    title: html`<span class="cut">${name}</span>`,
    detail: html`${stageOf(deal)}${isUnderReview(deal) ? pill('To review', 'amber') : grade}`,
    figure: dealMoney(deal.amount),
    detailFigure: closeOf(deal),
    more: { 'data-opp-id': deal.id },
    ...(!isReadOnly && { press: call('_entityOpenLinked', 'opportunity', deal.id), actions: html`<span class="tools">${more}</span>` }),
  });
}
