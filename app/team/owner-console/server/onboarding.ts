import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import type { Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { timeOf, type Email } from '#mail/mailbox/shared/message.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import type { ErasedPerson } from '#team/privacy/server/door.ts';
import { transport } from '#team/sharing/server/door.ts';
import { syncSignupLeads } from '#team/usage/server/door.ts';
import { onboardingKey, onboardingMail, wholeEmail } from '../shared/onboarding-form.ts';
import type { OnboardingMails } from '../shared/onboarding.ts';
import {
  ownerOnboard,
  previewOnboarding,
  saveOnboarding,
  setDrip,
  setNotifyEmail,
  tryOnboarding,
  type Onboarding,
} from '../shared/owner-routes.ts';
import { _ownerCapable } from '../shared/owner-capable.ts';
import { ownerAnswer } from './secret.ts';

async function ask<Answer extends object>(app: App, op: string, sent: object): Promise<Answer | Reply> {
  try {
    return await app.use(transport).ask<Answer>('Look after the emails to new sign-ups', op, sent);
  } catch (error) {
    return refuse(502, reasonOf(error));
  }
}
type Ok = { ok: true };

/** The cloud sends them no further mail for new sign-ups, unless the owner resumes it. Only the owner's install can say so. */
async function stopMails(app: App, addresses: Iterable<string>): Promise<void> {
  const config = app.loadConfig();
  const { ownerSecret } = config;
  if (!_ownerCapable(config) || !ownerSecret) return;
  for (const address of addresses)
    await app.use(transport).ask('Stop the emails to a new sign-up', 'onboardLeave', { ownerSecret, address, hasLeft: true });
}

/** A first sync brings years of old mail. */
const recentMs = 2 * 86_400_000;

/** Whoever answers is talked to by a person from then on. */
export async function heedAnswer(mail: Email, app: App): Promise<void> {
  const isAnswer = mail.inReplyTo && isWritten(mail) && app.now() - Date.parse(timeOf(mail)) < recentMs;
  if (isAnswer && mail.addr) await stopMails(app, [mail.addr]);
}

/** Whoever was erased at their own wish is written to no more. */
export const heedErase = (app: App, _rows: unknown, { emails }: Pick<ErasedPerson, 'emails'>): Promise<void> => stopMails(app, emails);

export const onboardingRoutes: Answered[] = [
  ownerAnswer(ownerOnboard, {}, async (_, app, ownerSecret) => {
    const { created, error = '' } = await app.use(syncSignupLeads)(app.loadConfig(), ownerSecret);
    const listed = await ask<Omit<Onboarding, 'leadsCreated' | 'signupSyncError'>>(app, 'onboardList', { ownerSecret });
    return 'ok' in listed ? { ...listed, leadsCreated: created, signupSyncError: error } : listed;
  }),
  ownerAnswer(setDrip, { key: z.string(), action: z.enum(['pause', 'resume', 'restart']) }, (sent, app, ownerSecret) =>
    ask<Ok>(app, 'onboardDrip', { ...sent, ownerSecret }),
  ),
  ownerAnswer(setNotifyEmail, { email: z.string().trim().max(320) }, ({ email: noticeEmail }, app, ownerSecret) =>
    ask<Ok>(app, 'onboardNotice', { noticeEmail, ownerSecret }),
  ),
  ownerAnswer(
    previewOnboarding,
    { which: onboardingKey, tpl: onboardingMail, sampleName: z.string() },
    ({ tpl, sampleName }, app, ownerSecret) => ask<Ok & { html: string }>(app, 'onboardPreview', { tpl, sampleName, ownerSecret }),
  ),
  ownerAnswer(saveOnboarding, { emails: z.record(onboardingKey, onboardingMail) }, ({ emails }, app, ownerSecret) =>
    ask<Ok & { emails: OnboardingMails }>(app, 'onboardMails', { emails, ownerSecret }),
  ),
  ownerAnswer(
    tryOnboarding,
    { which: onboardingKey, tpl: onboardingMail, sampleName: z.string(), to: wholeEmail, test: z.literal(true) },
    ({ tpl, sampleName, to }, app, ownerSecret) => ask<Ok>(app, 'onboardSend', { tpl, sampleName, to, ownerSecret }),
  ),
];
