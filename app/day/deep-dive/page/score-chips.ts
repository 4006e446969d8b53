import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { companyDealRatings, companyRelationship } from '#outreach/engagement/shared/relationship-routes.ts';

/** The scores of an account as chips; `mailOnly` leaves out what its mail and meetings don't tell. Other records have none. */
export async function _zvAccountHeaderChips(
  companyId: string,
  name: string,
  record: Partial<AnyRecord>,
  type: string,
  { mailOnly = false }: { mailOnly?: boolean } = {},
): Promise<Html | ''> {
  if (type !== 'company' || !companyId) return '';
  const account = { companyId, name };
  const [standing, ratings] = await Promise.all([
    ask(companyRelationship, account),
    mailOnly ? undefined : ask(companyDealRatings, account),
  ]);
  const best = ratings?.ok ? ratings.deals.toSorted((a, b) => b.score - a.score)[0] : undefined;
  const score = Number(firstText(record, 'icpScore')) || null;
  return html`${standing.ok && !standing.ghosted && on._scorePill('Relationship', standing.rating, null, standing.reason)}${standing.ok && standing.ghosted && html`<span class="grade" title="They used to answer, and have not for long">Ghosted</span>`}
    ${on._scorePill('Deal', best?.grade, best?.score)}${!mailOnly && on._scorePill('ICP', firstText(record, 'icpGrade'), score)}`;
}
