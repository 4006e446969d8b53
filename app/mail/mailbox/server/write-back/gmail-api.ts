import type { App } from '#core/server/app.ts';
import { tokens, type MailAction } from '../door.ts';
import { modifyMessage, trashMessage, untrashMessage } from '../gmail/api.ts';
import { gmailToken } from '../gmail/sign-in.ts';
import { makeQueue, unlessPassing, type Entry, type WriteWay } from './queue.ts';

const labels: Partial<Record<MailAction, { added?: string[]; removed?: string[] }>> = {
  read: { removed: ['UNREAD'] },
  unread: { added: ['UNREAD'] },
  flag: { added: ['STARRED'] },
  unflag: { removed: ['STARRED'] },
  archive: { removed: ['INBOX'] },
  unarchive: { added: ['INBOX'] },
  spam: { added: ['SPAM'], removed: ['INBOX'] },
  unspam: { added: ['INBOX'], removed: ['SPAM'] },
};

/** Does in a Gmail mailbox that is connected by a sign-in what the user did here. */
export function makeGmailWriteBack(app: App): WriteWay {
  const queue = makeQueue(app, 'Gmail', (entries, done) => _gapiFlushWrites(app, entries, done));
  return {
    retry: queue.retry,
    write: function _gmailApiQueueWrite({ id, gmailId }, action) {
      if (gmailId) queue.add({ id, action });
    },
  };
}

async function _gapiFlushWrites(app: App, entries: Entry[], done: (written: Entry[]) => void): Promise<void> {
  if (app.config.isLocked()) return;
  const keys = new Map<string, string>();
  for (const entry of entries) {
    const { gmailId, accountEmail = '', dir, inboxArchived } = app.store.get('email', entry.id) ?? {};
    if (!keys.has(accountEmail)) keys.set(accountEmail, await tokenOf(app, accountEmail));
    const token = keys.get(accountEmail);
    if (token && gmailId) {
      await write(app, token, gmailId, entry.action).catch(unlessPassing);
      // Out of the trash, Gmail leaves a message among all mail.
      const isBack = entry.action === 'undelete' && dir !== 'out' && !inboxArchived;
      if (isBack) await write(app, token, gmailId, 'unarchive').catch(unlessPassing);
    }
    done([entry]);
  }
}

/** The company sign-in's, but for the mailbox that the user's own client connects where both are there. */
async function tokenOf(app: App, account: string): Promise<string> {
  const config = app.loadConfig();
  const { refreshToken, email = '' } = config.googleOAuth ?? {};
  const isReady = Boolean(refreshToken) && app.use(tokens)._gmApiMailReady(config);
  const isOwn = config.gmail?.refreshToken && account !== email.toLowerCase();
  if (isReady && !isOwn) return app.use(tokens)._googleToken();
  return config.gmail?.refreshToken ? gmailToken(app) : '';
}

function write(app: App, token: string, gmailId: string, action: MailAction): Promise<unknown> {
  if (action === 'delete') return trashMessage(app, token, gmailId);
  if (action === 'undelete') return untrashMessage(app, token, gmailId);
  const { added, removed } = labels[action] ?? {};
  return modifyMessage(app, token, gmailId, added, removed);
}
