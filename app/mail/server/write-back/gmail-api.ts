import type { App } from '#core/server/app.ts';
import type { Email } from '../../shared/message.ts';
import { recentWrites, tokens, type MailAction } from '../door.ts';
import { modifyMessage, trashMessage, untrashMessage } from '../gmail/api.ts';
import { gmailToken } from '../gmail/sign-in.ts';
import { makeQueue } from './queue.ts';

interface Entry {
  id: string;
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
  return function _gmailApiQueueWrite({ id, gmailId }, action) {
    if (!gmailId) return;
    app.use(recentWrites).queued(id);
    add({ id, gmailId, action });
  };
}

async function _gapiFlushWrites(app: App, entries: Entry[]): Promise<void> {
  const token = await tokenOf(app).catch(() => '');
  for (const { id, gmailId, action } of entries) {
    if (token) await write(app, token, gmailId, action).catch(() => {});
    app.use(recentWrites).done(id);
  }
}

async function tokenOf(app: App): Promise<string> {
  const config = app.loadConfig();
  if (config.googleOAuth?.refreshToken && app.use(tokens)._gmApiMailReady(config)) return app.use(tokens)._googleToken();
  return config.gmail?.refreshToken ? gmailToken(app) : '';
}

function write(app: App, token: string, gmailId: string, action: MailAction): Promise<unknown> {
  if (action === 'delete') return trashMessage(app, token, gmailId);
  if (action === 'undelete') return untrashMessage(app, token, gmailId);
  const { added, removed } = labels[action] ?? {};
  return modifyMessage(app, token, gmailId, added, removed);
}
