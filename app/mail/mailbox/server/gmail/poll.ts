import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { tokens } from '../door.ts';
import type { Intake } from '../sync/intake.ts';
import type { Places } from '../sync/place.ts';
import { depthOf, SignInRefused, type Rail } from '../sync/rail.ts';
import { apiOffSentence, throttled } from './api.ts';
import { syncMailbox } from './mailbox.ts';
import { gmailToken } from './sign-in.ts';

/** Asking again can't help: Google has ended the connection. */
const ended = /\((?:401|403)\)|insufficient authentication|invalid authentication credentials|invalid_grant/i;

const endedSentence = 'Google no longer lets the app read this mailbox. Connect it again in the settings.';

/** The Gmail mailboxes that are connected by a sign-in: the user's own client, and the company's. */
export function makeGmailRails(app: App, places: Places): (config: Config) => Rail[] {
  /** A mailbox is left alone until the user signs in anew. */
  const refused = new Set<string>();

  async function _runPoll(token: () => Promise<string>, signIn: string, config: Config, intake: Intake): Promise<void> {
    if (refused.has(signIn)) throw new SignInRefused(endedSentence);
    const before = { ...intake.counts };
    try {
      await syncMailbox(app, places, await token(), intake, depthOf(config));
    } catch (error) {
      if (ended.test(String(error)) && !throttled.test(String(error)) && !String(error).includes(apiOffSentence)) {
        refused.add(signIn);
        app.log('[gmail] auth error — stopping poller. Disconnect and reconnect in Settings.');
        throw new SignInRefused(endedSentence, { cause: error });
      }
      throw error;
    }
    const { added, known, skipped } = intake.counts;
    const imported = added - before.added;
    if (imported) app.log(`[gmail] poll done — imported=${imported} skipped=${known - before.known} unknown=${skipped - before.skipped}`);
  }
  return (config) => {
    const own = config.gmail?.refreshToken;
    const company =
      config.googleOAuth?.refreshToken && app.use(tokens)._gmApiMailReady(config) ? config.googleOAuth.refreshToken : undefined;
    const signIns = [
      { account: 'Gmail', signIn: own, token: () => gmailToken(app) },
      { account: config.googleOAuth?.email ?? 'Gmail', signIn: company, token: () => app.use(tokens)._googleToken() },
    ];
    return signIns.flatMap(({ account, signIn, token }) =>
      signIn ? [{ account, sync: (intake) => _runPoll(token, signIn, config, intake) }] : [],
    );
  };
}
