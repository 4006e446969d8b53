import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { noTrade, type TradeRule } from '../shared/trade.ts';

const companyFields = ['companyName', 'name'] as const;

/** Gives who is of the user's trade; worked out anew once a company was written or a pack switched. */
export function makeTradeRule(app: App): () => Promise<TradeRule> {
  let kept: { companies: readonly object[]; words: readonly RegExp[]; rule: TradeRule } | undefined;
  return async () => {
    const trades = app.gather('ownTrade').flatMap((of) => of(app) ?? []);
    if (!trades.length) return noTrade;
    const companies = await app.store.findLiteSoon('company', companyFields);
    const words = trades.flatMap(({ companies: co, titles }) => [co, titles]);
    if (kept?.companies === companies && String(kept.words) === String(words)) return kept.rule;
    const anyOf = (patterns: RegExp[]): RegExp => new RegExp(patterns.map(({ source }) => source).join('|'), 'i');
    const TRADE_CO_RE = anyOf(trades.map((trade) => trade.companies));
    const co = new Set<string>();
    const names = new Set<string>();
    await eachInSteps(companies, (company) => {
      const name = firstText(company, ...companyFields).toLowerCase();
      if (!name || !TRADE_CO_RE.test(name)) return;
      co.add(company.id);
      names.add(name);
    });
    const TRADE_TITLE_RE = anyOf(trades.map(({ titles }) => titles));
    const rule = { on: true, person: new Set<string>(), co, names, TRADE_CO_RE, TRADE_TITLE_RE };
    kept = { companies, words, rule };
    return rule;
  };
}
