import { service, type Service } from '#core/server/feature.ts';
import type { Email, EmailSend } from '../shared/message.ts';

export interface AllMail {
  /** Every mail that went out or came in, each once. The list is the caller's own, its rows are shared: change none. */
  _allMailRows(): Promise<(EmailSend | Email)[]>;
}
export const allMail: Service<AllMail> = service('all mail');
