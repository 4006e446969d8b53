import type { FromMail } from '../../shared/commerce.ts';

/** How these records are written: nobody's own act, and nothing where all stays as it is. */
export const bySystem = { actor: 'system', onlyChanges: true };

/** What a record keeps of the mail that told of it. */
export type Source = Omit<FromMail, 'id' | 'amount'>;

/** What several mails tell of one thing: the first tells when it began, the newest is shown. */
export function joined(former: FromMail | null | undefined, mail: Source): Source {
  if (!former) return mail;
  const { emailId, subject, accountEmail, seenAt } = former.seenAt > mail.seenAt ? former : mail;
  return {
    ...mail,
    emailId,
    subject,
    accountEmail,
    seenAt,
    at: former.at < mail.at ? former.at : mail.at,
    companyId: mail.companyId || former.companyId,
  };
}
