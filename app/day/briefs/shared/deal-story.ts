import { _briefFactKey, factText, type AccountBrief, type Fact, type Milestone } from './account-brief.ts';

/** What a brief knows of one deal, or of no deal in particular. */
export interface Story {
  priorities: Fact[];
  signals: Fact[];
  risks: Fact[];
}
export interface DealStory<Deal> extends Story {
  deal: Deal;
  timeline: Milestone[];
}
export interface BriefView<Deal> {
  account: Pick<AccountBrief, 'whatTheyDo' | 'tech' | 'ours'>;
  /** The facts that belong to no open deal. */
  acrossDeals: Story;
  deals: DealStory<Deal>[];
  history: unknown[];
}

/** The brief by open deal: each fact and event stands with the deal that it belongs to. */
export function dealStory<Deal extends { id: string }>(brief: AccountBrief, openDeals: readonly Deal[]): BriefView<Deal> {
  const open = new Set(openDeals.map(({ id }) => id));
  const dealOf = (fact: Fact): string => {
    const deal = brief.meta?.[_briefFactKey(factText(fact))]?.deal ?? '';
    return open.has(deal) ? deal : '';
  };
  const of = (dealId: string): Story => {
    const own = (facts: readonly Fact[] = []): Fact[] => facts.filter((fact) => dealOf(fact) === dealId);
    return { priorities: own(brief.priorities), signals: own(brief.signals), risks: own(brief.risks) };
  };
  const { whatTheyDo, tech, ours, milestones, timeline = [], history = [] } = brief;
  const events = milestones?.length ? milestones : timeline;
  return {
    account: { ...(whatTheyDo && { whatTheyDo }), ...(tech && { tech }), ...(ours && { ours }) },
    acrossDeals: of(''),
    deals: openDeals.map((deal) => ({ deal, ...of(deal.id), timeline: events.filter((event) => event.deal === deal.id) })),
    history,
  };
}
