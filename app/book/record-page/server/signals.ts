import type { App } from '#core/server/app.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen, isWon } from '#book/deals/shared/stages.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { communications } from '#outreach/engagement/server/door.ts';
import type { Signals } from '../shared/layout-routes.ts';

const addresses = ['address', 'companyAddress', 'personAddress', 'street', 'propertyAddress'];

function sum(deals: Opportunity[]): number {
  return deals.reduce((total, deal) => total + amountOf(deal), 0);
}

/** What the deals of an account or a person come to; nothing without any. */
function dealSignals(deals: Opportunity[]): Signals {
  const open = deals.filter(isOpen);
  const won = deals.filter(isWon);
  const [nextClose] = open.flatMap(({ closeDate }) => (closeDate ? [closeDate] : [])).toSorted();
  return { ...(open.length && { openPipeline: sum(open) }), ...(won.length && { wonValue: sum(won) }), ...(nextClose && { nextClose }) };
}

/** The deals that its card counts. */
async function dealsOf({ api }: App, type: string, id: string): Promise<Opportunity[]> {
  const answer = isAccount(type) || type === 'contact' ? await api(recordDeals, { id, type: tableName(type) }) : undefined;
  return answer?.ok ? answer.links.map(({ record }) => record as Opportunity).filter((deal) => !isUnderReview(deal)) : [];
}

/** What a record has beside its own fields, for its head and for the cards that wait for it. */
export async function signalsOf(app: App, type: string, id: string): Promise<Signals> {
  const { store, use } = app;
  const record = isTableName(type) ? store.get(type, id) : null;
  const deals = record ? await dealsOf(app, type, id) : [];
  const person = type === 'contact' ? store.get('contact', id) : null;
  const lastContactedAt = person && ((await use(communications).lastWith(person)) || person.lastContactedAt);
  return {
    address: Boolean(record && firstText(record, ...addresses)),
    ...dealSignals(deals),
    ...(lastContactedAt && { lastContactedAt }),
  };
}
