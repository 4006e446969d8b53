import type { App } from '#core/server/app.ts';
import type { Email } from '../../shared/message.ts';
import { recentWrites, tokens, type MailAction } from '../door.ts';
import { modifyMessage, trashMessage, untrashMessage } from '../gmail/api.ts';
import { gmailToken } from '../gmail/sign-in.ts';
import { makeQueue } from './queue.ts';

interface Entry {
  id: string;
  account: string;
  gmailId: string;
  action: MailAction;
}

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
export function makeGmailWriteBack(app: App): (mail: Email, action: MailAction) => void {
  const add = makeQueue<Entry>(app, 'the write-back to Gmail', (entries) => _gapiFlushWrites(app, entries));
  return function _gmailApiQueueWrite({ id, gmailId, accountEmail = '' }, action) {
    if (!gmailId) return;
    app.use(recentWrites).queued(id);
    add({ id, account: accountEmail, gmailId, action });
  };
}

async function _gapiFlushWrites(app: App, entries: Entry[]): Promise<void> {
  const keys = new Map<string, string>();
  for (const { id, account, gmailId, action } of entries) {
    if (!keys.has(account)) keys.set(account, await tokenOf(app, account).catch(() => ''));
    const token = keys.get(account);
    if (token) await write(app, token, gmailId, action).catch(() => {});
    app.use(recentWrites).done(id);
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
