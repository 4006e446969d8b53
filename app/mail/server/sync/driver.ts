import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import type { SyncAnswer } from '../../shared/sync.ts';
import type { MailSync } from '../door.ts';
import { imapAccounts } from '../imap/accounts.ts';
import { makeSentFolders } from '../imap/folders.ts';
import { openPlaces } from '../imap/place.ts';
import { syncAccount, type ImapRail } from '../imap/sync-account.ts';
import { makeIntake, type Intake } from './intake.ts';

/** One way of reaching a mailbox. */
interface Rail {
  account: string;
  sync(intake: Intake): Promise<void>;
}

export function makeMailSync(app: App): MailSync {
  const imap: ImapRail = { places: openPlaces(app.store), sentFolders: makeSentFolders(app.log) };
  let _zvSyncRunning = false;

  function railsOf(config: Config): Rail[] {
    return imapAccounts(config).map((account) => ({ account: account.email, sync: (intake) => syncAccount(app, imap, account, config, intake) }));
  }
  return {
    async _inboxSyncAll(config) {
      if (_zvSyncRunning) return { ...nothing(), busy: true };
      _zvSyncRunning = true;
      try {
        return await syncRails(app, railsOf(config), makeIntake(app, config));
      } finally {
        _zvSyncRunning = false;
      }
    },
  };
}

function nothing(): SyncAnswer {
  return { ok: true, added: 0, filled: 0, skipped: 0, bounces: 0, inbox: { ok: true, count: 0, inIds: [] }, sent: { ok: true, count: 0 } };
}

/** One mailbox after the other: together they would share the line and push each other past their time limits. */
async function syncRails({ log }: App, rails: Rail[], intake: Intake): Promise<SyncAnswer> {
  const errors: string[] = [];
  for (const { account, sync } of rails) {
    try {
      await sync(intake);
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      log(`[sync] ${account}: ${reason}`);
      errors.push(reason);
    }
  }
  const { inbox, sent, ...counts } = intake.counts;
  const ok = errors.length === 0;
  return { ...nothing(), ...counts, ok: ok || errors.length < rails.length, inbox: { ...inbox, ok }, sent: { ...sent, ok }, ...(!ok && { error: errors.join(' ') }) };
}
