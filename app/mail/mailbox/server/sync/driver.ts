import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { isOutOfDate } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import type { SyncAnswer } from '../../shared/sync.ts';
import { mailFiling, type MailSync } from '../door.ts';
import { isNoStranger } from '../filing/context.ts';
import { makeGmailRails } from '../gmail/poll.ts';
import { makeGraphMailbox } from '../graph/mailbox.ts';
import { imapAccounts } from '../imap/accounts.ts';
import { makeSentFolders } from '../imap/folders.ts';
import { reasonOf } from '../imap/refusal.ts';
import { SentUnread, syncAccount, type ImapRail } from '../imap/sync-account.ts';
import { makeIntake, type Intake } from './intake.ts';
import { openPlaces, type Places } from './place.ts';
import { depthOf, SignInRefused, type Rail } from './rail.ts';

export function makeMailSync(app: App): MailSync {
  const places = openPlaces(app.store);
  readFurtherBack(app, places);
  const imap: ImapRail = { places, sentFolders: makeSentFolders(app.log) };
  const graph = makeGraphMailbox(app, places);
  const gmail = makeGmailRails(app, places);
  let _zvSyncRunning: Promise<SyncAnswer> | undefined;

  function railsOf(config: Config): Rail[] {
    const byPassword = imapAccounts(config).map((account): Rail => ({
      account: account.email,
      sync: (intake) => syncAccount(app, imap, account, config, intake),
    }));
    const { refreshToken, account = 'outlook' } = config.outlookOAuth ?? {};
    const outlook: Rail[] = refreshToken ? [{ account, sync: (intake) => graph.sync(account, intake, depthOf(config)) }] : [];
    // A mailbox that has an app password as well as a sign-in is read once.
    const read = new Set(byPassword.map((rail) => rail.account));
    return [...byPassword, ...[...outlook, ...gmail(config)].filter((rail) => !read.has(rail.account.toLowerCase()))];
  }
  async function _inboxSyncAll(config: Config): Promise<SyncAnswer> {
    if (_zvSyncRunning) return { ...nothing(), busy: true };
    _zvSyncRunning = takeUpLeftOut(app, places, config).then(() => _inboxSyncAllInner(app, railsOf(config), makeIntake(app, config)));
    try {
      return await _zvSyncRunning;
    } finally {
      _zvSyncRunning = undefined;
    }
  }
  return {
    _inboxSyncAll,
    async syncNow(config) {
      while (_zvSyncRunning) await _zvSyncRunning.catch(() => {});
      return _inboxSyncAll(config);
    },
  };
}

function nothing(): SyncAnswer {
  return { ok: true, added: 0, filled: 0, skipped: 0, bounces: 0, inbox: { ok: true, count: 0, inIds: [] }, sent: { ok: true, count: 0 } };
}

/** Whoever asks for more of their earlier mail gets it with the next sync. */
function readFurtherBack(app: App, places: Places): void {
  let before = depthOf(app.loadConfig());
  app.config.onSave((config) => {
    const now = depthOf(config);
    if (now > before) places.readAnew();
    before = now;
  });
}

/** Who became a contact, or takes the mail of everybody again, gets what was left out before. */
async function takeUpLeftOut(app: App, places: Places, config: Config): Promise<void> {
  const people = config.inboxContactsOnly && (await app.use(mailFiling)._mailCtxCached(config));
  places.takeUp((sender) => !people || isNoStranger(sender, people));
}

/** One mailbox after the other: together they would share the line and push each other past their time limits. */
async function _inboxSyncAllInner(app: App, rails: Rail[], intake: Intake): Promise<SyncAnswer> {
  const errors: string[] = [];
  const mailTrouble: Record<string, string> = {};
  const refused: string[] = [];
  const failed = { in: 0, out: 0 };
  for (const { account, sync } of rails) {
    try {
      await sync(intake);
    } catch (error) {
      const reason = reasonOf(error);
      app.log(`[sync] ${account}: ${reason}`);
      mailTrouble[account.toLowerCase()] = reason;
      if (error instanceof SignInRefused || isOutOfDate(error)) refused.push(account.toLowerCase());
      // With several mailboxes the user has to know which one.
      errors.push(rails.length > 1 ? `${account}: ${reason}` : reason);
      failed.out += 1;
      if (!(error instanceof SentUnread)) failed.in += 1;
    }
  }
  if (!isDeepStrictEqual(app.loadConfig().mailTrouble ?? {}, mailTrouble)) await app.saveConfig({ mailTrouble });
  const { inbox, sent, added, filled, skipped, bounces } = intake.counts;
  const ok = !failed.in || failed.in < rails.length;
  const answer = {
    ...nothing(),
    ok,
    added,
    filled,
    skipped,
    bounces,
    inbox: { ...inbox, ok: !failed.in },
    sent: { ...sent, ok: !failed.out },
    ...(refused.length > 0 && { refused }),
  };
  return errors.length ? { ...answer, error: errors.join(' ') } : answer;
}
