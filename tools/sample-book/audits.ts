import type { PsiAudit } from '#insight/research/shared/audit-runs.ts';
import type { Client, Entry } from './book.ts';
import type { Calendar } from './calendar.ts';
import { randomOf } from './random.ts';

/** The first companies' websites were audited: some twice, some too long ago. */
export function* makeAudits(clients: Client[], calendar: Calendar): Generator<Entry> {
  for (const { at, company } of clients.slice(0, 24)) {
    const { id: companyId, companyName = '', companyUrl = '' } = company;
    const random = randomOf('audits', at);
    if (!companyUrl || at % 4 === 3) continue;
    for (let run = 0; run <= at % 2; run += 1) {
      const score = (): number => random.whole(38, 100);
      const record: PsiAudit = {
        id: `PSI-sample-${at}-${run}`,
        companyId,
        companyName,
        url: companyUrl,
        strategy: 'mobile',
        backend: 'api',
        ranAt: calendar.past(-(3 + ((at * 7) % 50) + run * 40), 9, 12),
        performance: score(),
        accessibility: score(),
        bestPractices: score(),
        seo: score(),
        lcp: random.whole(1200, 5200),
        cls: random.whole(0, 20) / 100,
        tbt: random.whole(40, 700),
        fcp: random.whole(800, 2600),
        ttfb: random.whole(90, 600),
        speedIndex: random.whole(1200, 5200),
        interactive: random.whole(1800, 7000),
      };
      yield { table: 'psi_audit', record };
    }
  }
}
