import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { companies } from '#book/companies/server/door.ts';
import { people } from '#book/contacts/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Opportunity } from '../shared/opportunity.ts';

/**
 * Finds an account's deals that don't carry its id: those of its people, and those without any account that name it, an
 * address of its people, or one of them among their links. The latter are few, and are kept by what they name. Whoever
 * changes companies leaves the deals of the former one there; what a division buys is its parent's too.
 */
export function makeAccountDeals({ store, use }: App): (companyId: string) => Promise<string[]> {
  let kept: { version: number; byTie: Map<string, string[]> } | undefined;

  async function loose(): Promise<Map<string, string[]>> {
    const version = store.tableVersion('opportunity');
    if (kept?.version === version) return kept.byTie;
    const byTie = new Map<string, string[]>();
    await eachInSteps(
      await store.findLiteSoon('opportunity', ['companyId', 'company', 'contactEmail', 'links']),
      ({ id, companyId, company, contactEmail, links }) => {
        if (companyId) return;
        const linked: unknown[] = String(links).startsWith('[') ? JSON.parse(String(links)) : [];
        for (const tie of [company, contactEmail, ...linked].map(comparable)) if (tie && !byTie.get(tie)?.push(id)) byTie.set(tie, [id]);
      },
    );
    kept = { version, byTie };
    return byTie;
  }

  return async (companyId) => {
    const [members, byTie] = await Promise.all([use(people).of({ companyId }), loose()]);
    const isElsewhere = ({ companyId: at = '' }: Opportunity): boolean =>
      Boolean(at !== companyId && store.get('company', at)) && !use(companies).isDescendant(at, companyId);
    const ofPeople = await store.findAny('opportunity', { contactId: members.map(({ id }) => id) });
    const theirs = ofPeople.filter((deal) => !isElsewhere(deal));
    const ties = [
      companyId,
      displayName('company', store.get('company', companyId) ?? {}),
      ...members.flatMap(({ id, record }) => [id, record.email]),
    ];
    return [...theirs.map(({ id }) => id), ...ties.flatMap((tie) => byTie.get(comparable(tie)) ?? [])];
  };
}
