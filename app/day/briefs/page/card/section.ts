import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty } from '#core/page/kit.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { _briefFactKey, accountBrief, factText, type AccountBrief, type Fact } from '../../shared/account-brief.ts';
import { neighbours } from '../neighbours.ts';
import { dealBlock } from './deals.ts';
import { factList } from './facts.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    brief?: AccountBrief | null;
    /** The open deals, which the brief tells of one by one. */
    briefDeals?: AnyRecord[];
  }
}

async function load({ mode, type, id }: CardContext): Promise<Partial<CardContext>> {
  if (mode === 'room' || !id || type === 'contact') return {};
  const answer = await ask(accountBrief, { companyId: id });
  const brief = answer.ok ? answer.brief : null;
  const deals = brief && type === 'company' ? await ask(recordDeals, { id, type }) : undefined;
  return { brief, briefDeals: deals?.ok ? deals.links.map(({ record }) => record).filter((deal) => isOpen(deal as Opportunity)) : [] };
}

function draw({ brief, briefDeals = [], id }: CardContext): Html | '' {
  if (!brief) {
    const write = neighbours._briefRefresh && button({ label: 'Write the brief', small: true, press: call('_briefWrite', id) });
    return write ? empty({ text: 'No brief yet.', action: write }) : '';
  }
  const onDeals = new Set(briefDeals.map((deal) => deal.id));
  const ofAccount = (facts: Fact[] = []): Fact[] =>
    facts.filter((fact) => !onDeals.has(brief.meta?.[_briefFactKey(factText(fact))]?.deal ?? ''));
  return html`<div class="account-brief">
    ${brief.summary && html`<p>${brief.summary}</p>`}
    ${factList(brief, 'Priorities', ofAccount(brief.priorities))}${factList(brief, 'Buying signals', ofAccount(brief.signals))}${factList(brief, 'Risks', ofAccount(brief.risks))}
    ${briefDeals.map((deal) => dealBlock(brief, deal))}
  </div>`;
}

registerSection({
  type: 'account_brief',
  label: 'Account brief',
  desc: 'What is known of the account and its deals, and where each fact came from',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 7, h: 4 },
  tables: ['account_brief'],
  loadEntity: load,
  renderEntity: draw,
});

export function _briefWrite(recordId: string): void {
  neighbours._briefRefresh?.(recordId, true);
}
