import type { Config } from '#core/shared/config.ts';
import type { Intake } from './intake.ts';

/** One connected mailbox, whichever way it is reached. */
export interface Rail {
  account: string;
  sync(intake: Intake): Promise<void>;
}

/** The mailbox lets the app in no more, until the user connects it again or types its new password. Its message is the sentence that they see. */
export class SignInRefused extends Error {}

/** How many messages of a folder the first read takes. */
export function depthOf({ inboxSyncDepth }: Config): number {
  return Math.min(500, Math.max(25, Math.trunc(Number(inboxSyncDepth)) || 200));
}
