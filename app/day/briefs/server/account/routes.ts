import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { people as peopleOfAccounts } from '#book/contacts/server/door.ts';
import { hasOptedOut, isInactive } from '#book/contacts/shared/contact-status.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import {
  _briefFactKey,
  accountBrief,
  allowFact,
  briefIdOf,
  factLists,
  factText,
  pruneBrief,
  type AccountBrief,
} from '../../shared/account-brief.ts';

const noBrief = 'This record has no brief.';
const about = { companyId: z.string().min(1) };

/** The brief's lists without the facts that have one of these keys. */
export function without(brief: AccountBrief, keys: ReadonlySet<string>): Partial<AccountBrief> {
  const kept = factLists.flatMap((list) => {
    const facts = brief[list];
    return facts ? [[list, facts.filter((fact) => !keys.has(_briefFactKey(factText(fact))))]] : [];
  });
  return Object.fromEntries(kept);
}

/** The people of a brief as their contacts have them by now; a model read of them in what was written earlier. */
async function peopleNow({ use }: App, companyId: string, people: AccountBrief['people'] = []): Promise<AccountBrief['people']> {
  const members = people.length ? await use(peopleOfAccounts).of({ companyId }) : [];
  const onFile = new Map(members.map(({ record }) => [comparableName(displayName('contact', record)), record]));
  return people.flatMap((person) => {
    const contact = onFile.get(comparableName(person.name));
    if (!contact) return person;
    // Of who wants no mail, the status says that; and somebody who is reactivated has not left.
    const hasLeft = isInactive(contact) || (hasOptedOut(contact) && contact.leftCompanyAt);
    return hasLeft ? [] : { name: displayName('contact', contact), title: contact.jobTitle || person.title };
  });
}

export const answerAccountBrief: Answered[] = [
  answer(accountBrief, about, async ({ companyId }, app) => {
    const brief = app.store.get('account_brief', briefIdOf(companyId));
    return { ok: true, brief: brief?.people ? { ...brief, people: await peopleNow(app, companyId, brief.people) } : brief };
  }),
  answer(pruneBrief, { ...about, fact: z.string().min(1) }, async ({ companyId, fact }, { store }) => {
    const brief = store.get('account_brief', briefIdOf(companyId));
    if (!brief) return refuse(404, noBrief);
    const suppressed = [...new Set([...(brief.suppressed ?? []), fact])];
    await store.patch('account_brief', brief.id, { ...without(brief, new Set([_briefFactKey(fact)])), suppressed });
    return { ok: true };
  }),
  answer(allowFact, { ...about, fact: z.string().min(1) }, async ({ companyId, fact }, { store }) => {
    const brief = store.get('account_brief', briefIdOf(companyId));
    if (!brief) return refuse(404, noBrief);
    const key = _briefFactKey(fact);
    await store.patch('account_brief', brief.id, { suppressed: (brief.suppressed ?? []).filter((one) => _briefFactKey(one) !== key) });
    return { ok: true };
  }),
];
