/** Makes two accounts of a company that the user deals with at work and at home, each with the mail of its side's mailboxes. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { newId, tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { _modeTagOf, mailboxOf, type Side } from '#mail/mailbox/shared/mailbox-side.ts';
import type { Company } from '../shared/company.ts';
import { splitCompany } from '../shared/split.ts';
import { companies, type Split } from './door.ts';
import { restamp, rowsToMove } from './restamp.ts';

const split = [
  [tableName('email'), 'in'],
  [tableName('email_send'), 'out'],
  [tableName('mail_order'), 'in'],
  [tableName('mail_bill'), 'in'],
  [tableName('mail_event'), 'in'],
] as const;

/** What both accounts say of the company; all else stays with the one that it was noted on. */
const sharedFields = [
  'companyName',
  'companyUrl',
  'companyPhone',
  'companyAddress',
  'companyCity',
  'companyState',
  'companyZip',
  'companyCountry',
  'companyIndustry',
  'companyDescription',
  'companyLogo',
] as const;

async function twinOf({ store, use }: App, company: Company, side: Side): Promise<string> {
  const site = websiteOf({ ...company });
  const known = site ? (await use(companies).index()).allAt(site) : [];
  const twin = known.find((id) => id !== company.id && store.get('company', id)?.space === side);
  if (twin) return twin;
  const about = Object.fromEntries(sharedFields.flatMap((field) => (company[field] ? [[field, company[field]]] : [])));
  return (await store.put('company', { id: newId('Comp-'), ...about, space: side })).id;
}

export const answerSplit: Answered = answer(splitCompany, { companyId: z.string() }, async ({ companyId }, app) => {
  const company = app.store.get('company', companyId);
  if (!company) return refuse(404, 'This company is not on file any more.');
  const [stays, side] = company.space === 'life' ? (['life', 'work'] as const) : (['work', 'life'] as const);
  const config = app.loadConfig();
  const rule: Split = {
    from: new Set([companyId, firstText(company, 'cardId'), firstText(company, 'companyId')].filter(Boolean)),
    side,
    sideOf: (account) => _modeTagOf(account, config.modeAccounts),
    accountOf: (message, direction) => mailboxOf(message, direction, config),
  };
  const found = await Promise.all(split.map(([table, direction]) => rowsToMove(app, rule, table, direction)));
  if (!found.flat().length)
    return { ok: false, error: `None of its mail came to a mailbox of the ${side} side, so there is nothing to split.` };
  const twinId = await twinOf(app, company, side);
  await app.store.patch('company', companyId, { space: stays });
  let moved = 0;
  for (const [table, direction] of split) moved += await restamp(app, rule, twinId, table, direction);
  return { ok: true, twinId, side, moved };
});
