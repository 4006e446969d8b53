import { service, type Service } from '#core/server/feature.ts';

export interface MailSummaries {
  /** Keeps a summary that was written elsewhere, as that of the conversation up to this message. Gives its subject; nothing for a mail that is not there. */
  keep(messageId: string, summary: string): Promise<string | undefined>;
}
export const mailSummaries: Service<MailSummaries> = service('summaries of mail');
