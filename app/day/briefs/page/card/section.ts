import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty } from '#core/page/kit.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { accountBrief, recordIdOf, untagged, type AccountBrief } from '../../shared/account-brief.ts';
import { dealStory } from '../../shared/deal-story.ts';
import { dealBlock, story } from './deals.ts';
import { _zvDocDigestSlot } from './doc-digest.ts';
import { factList } from './facts.ts';
import { _briefStampHtml, statusOf } from './refresh.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    brief?: AccountBrief | null;
    briefUnread?: boolean;
    /** The open deals, which the brief tells of one by one. */
    briefDeals?: AnyRecord[];
  }
}

async function load({ mode, type, id }: CardContext): Promise<Partial<CardContext>> {
  if (mode === 'room' || !id || type === 'contact') return {};
  const answer = await ask(accountBrief, { companyId: id });
  if (!answer.ok) return { brief: null, briefUnread: true };
  const { brief } = answer;
  const deals = brief && isAccount(type) ? await ask(recordDeals, { id, type: tableName(type) }) : undefined;
  return { brief, briefDeals: deals?.ok ? deals.links.map(({ record }) => record).filter((deal) => isOpen(deal as Opportunity)) : [] };
}

/** What the user marked obsolete, each with the way back. */
function suppressedList(brief: AccountBrief): Html | '' {
  const { suppressed = [] } = brief;
  if (!suppressed.length) return '';
  const lines = suppressed.map(
    (fact) =>
      html`<li>${untagged(fact)} <button type="button" class="link" onclick="${call('_briefAllowFact', recordIdOf(brief), fact)}">Allow again</button></li>`,
  );
  return html`<details class="story"><summary>${suppressed.length} marked obsolete</summary><ul>${lines}</ul></details>`;
}

function peopleList({ people = [] }: AccountBrief): Html | '' {
  const lines = people.slice(0, 8).map(({ name, title }) => html`<li><b>${name}</b>${title && ` · ${title}`}</li>`);
  return lines.length ? html`<h4>People</h4><ul>${lines}</ul>` : '';
}

function draw({ brief, briefUnread, briefDeals = [], id, type }: CardContext): Html | '' {
  if (briefUnread) return unread('The brief', 'account_brief');
  const documents = isAccount(type) && _zvDocDigestSlot(id);
  const status = html`<p id="briefStatus" data-of="${id}" class="muted" role="status">${statusOf(id)}</p>`;
  if (!brief) {
    const write = button({ label: 'Write the brief', small: true, press: call('_briefWrite', id) });
    return html`${empty({ text: 'No brief yet.', action: write })}${status}${documents && html`<div class="account-brief">${documents}</div>`}`;
  }
  const { account, acrossDeals, deals } = dealStory(brief, briefDeals);
  const events = (brief.milestones?.length ? brief.milestones : (brief.timeline ?? [])).filter(
    ({ deal = '' }) => !deals.some((one) => one.deal.id === deal),
  );
  return html`<div class="account-brief">
    ${status}${brief.summary && html`<p>${brief.summary}</p>`}
    ${factList(brief, 'What they do', account.whatTheyDo)}${factList(brief, 'Priorities', acrossDeals.priorities)}${factList(brief, 'Buying signals', acrossDeals.signals)}
    ${factList(brief, 'Risks', acrossDeals.risks)}${factList(brief, 'What they run', account.tech)}${factList(brief, 'On our side', account.ours)}${peopleList(brief)}
    ${deals.map((one) => dealBlock(brief, one))}${story(events)}${suppressedList(brief)}${documents}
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
  // A person has none.
  fits: ['company', 'opportunity', 'lead', 'product', 'custom'],
  tables: ['account_brief', 'opportunity', 'contact', 'document'],
  loadEntity: load,
  headerActions: ({ brief, id }) =>
    brief
      ? html`${_briefStampHtml(brief)}${button({ label: 'Update', small: true, press: call('_briefRefresh', id, false) })}${button({ label: 'Rebuild', small: true, press: call('_briefRefresh', id, true) })}`
      : '',
  renderEntity: draw,
});

export function _briefWrite(recordId: string): Promise<void> {
  return on._briefRefresh(recordId, true);
}
