import { route, type Route } from '#core/shared/route.ts';
import type { MailTable } from '#mail/mailbox/shared/message.ts';

/** What went to a customer only because a partner's domain was taken for that customer's. */
export interface PartnerPlan {
  /** Rules that send a partner's mail to one customer. */
  rules: { id: string; domain: string }[];
  /** A partner's people who are filed under a customer. */
  people: { id: string; email: string }[];
  /** Mail with a partner on it, and the customer that it is about. */
  mail: { table: MailTable; id: string; toId: string }[];
}
export type AppliedPlan = PartnerPlan & { applied: Record<keyof PartnerPlan, number> };

export const partnerPlan: Route<object, { ok: true } & PartnerPlan> = route('GET', '/api/mail/partner-plan');
export const applyPartnerPlan: Route<object, { ok: true } & AppliedPlan> = route('POST', '/api/mail/partner-plan');
