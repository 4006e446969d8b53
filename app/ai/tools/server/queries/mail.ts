/** Mail as the tools query it: nobody writes to it there, and it has no page that a result could open. */
import type { App } from '#core/server/app.ts';
import { wall } from '#mail/filing/server/door.ts';
import { wasSent, type Email } from '#mail/mailbox/shared/message.ts';
import type { ToolInput } from '../../shared/tool.ts';
import type { Test } from './filters.ts';

export const isMailWord = (type: string): boolean => /^e?-?mails?$/i.test(type);

export const mailFields: readonly string[] = ['date', 'dir', 'from', 'to', 'cc', 'subject', 'snippet', 'mailClass', 'body'];

/** What is meant where the arguments don't say: the newest first, each in a few words. */
export const mailAsked: ToolInput = {
  date_field: 'date',
  sort_by: 'date',
  sort_dir: 'desc',
  return_fields: ['company', ...mailFields.filter((field) => !/^(cc|body)$/.test(field))],
};

/** No AI reads what the user deleted, or the mail of a private mailbox. */
export async function mailOfWork(app: App): Promise<Test> {
  const isOfWork = await app.use(wall).mailOf('work');
  return {
    field: 'companyId',
    reads: ['accountEmail', 'from', 'to', 'cc', 'dir', 'direction', 'kind', 'inboxHidden', 'deletedAt'],
    words: 'mail of work',
    passes(record) {
      const mail: Partial<Email> = record;
      return !mail.inboxHidden && !mail.deletedAt && isOfWork(mail, wasSent(mail) ? 'out' : 'in');
    },
  };
}
