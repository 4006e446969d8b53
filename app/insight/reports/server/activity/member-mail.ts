import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { ownTeam } from '#book/companies/shared/own-team.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { rows as recordRows } from '#book/records/server/door.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { wall } from '#mail/filing/server/door.ts';
import { allMail } from '#mail/mailbox/server/door.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import type { MemberAccount } from '../../shared/activity.ts';
import { accountsOf } from './written-to.ts';
import { arrangeMails, groupInSteps, isInbound, mailsWith, type Addressed, type MailItem } from '../reports/filed-items.ts';

const timeOf = ({ sentAt, date, createdAt }: AnyMail): string => sentAt || date || createdAt || '';

/** Whether a team, as a list or as a text of names, has somebody of this name or address. */
function hasMember(team: unknown, wanted: string): boolean {
  return ownTeam(team).some(({ name, email }) => comparableName(name) === wanted || comparableName(email) === wanted);
}

export async function accountsOfMember(app: App, member: string): Promise<MemberAccount[]> {
  const { read } = app.use(recordRows);
  const all = await app.use(wall)._wallFilter('company', await accountsOf(app));
  const companies = all.filter(({ accountTeam }) => hasMember(accountTeam, comparableName(member)));
  if (!companies.length) return [];
  const mails = (await app.use(allMail)._allMailRows()) as (AnyMail & MailItem)[];
  const arranged = await arrangeMails(mails);
  const contacts = await groupInSteps(
    (await read('contact', ['companyId', 'partnerId', 'email', 'altEmail', 'emailCandidates'])) as (Addressed & {
      companyId?: string;
      partnerId?: string;
    })[],
    ({ companyId, partnerId }) => companyId || partnerId,
  );
  const accounts: MemberAccount[] = [];
  await eachInSteps(companies, (company) => {
    const domain = ownDomain(company['companyUrl']);
    const own = mailsWith(arranged, contacts.get(company.id) ?? [], { id: company.id, domain }) as (AnyMail & MailItem)[];
    const received = own.filter((mail) => isInbound(mail) || mail.status === 'received').length;
    const lastAt = own.reduce((last, mail) => (timeOf(mail) > last ? timeOf(mail) : last), '');
    accounts.push({ companyId: company.id, name: displayName('company', company), sent: own.length - received, received, lastAt });
  });
  return accounts.toSorted((a, b) => b.lastAt.localeCompare(a.lastAt) || a.name.localeCompare(b.name));
}
