/** What the app and the cloud both accept of the owner's mails. */
import { z } from 'zod';
import { mailKeys, type MailKey, type OnboardingMail } from './onboarding.ts';

export const wholeEmail: z.ZodType<string> = z.email('Enter a whole email address.');
const words = z.string().max(5000);

export const onboardingMail: z.ZodType<OnboardingMail> = z.object({
  subject: words,
  heroTitle: words,
  intro: words,
  cta: z.object({ label: words, url: words }),
  blocks: z.array(z.object({ title: words, desc: words, url: words })).max(20),
  delayDays: z.number().min(0).max(365).optional(),
});
export const onboardingKey: z.ZodType<MailKey> = z.enum(mailKeys as [MailKey, ...MailKey[]]);
