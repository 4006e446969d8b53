import type { App } from '#core/server/app.ts';
import type { Email, EmailSend } from '../../shared/message.ts';
import { recentWrites, type MailAction } from '../door.ts';
import { askGraph, type GraphAnswer } from '../graph/api.ts';
import { makeQueue } from './queue.ts';

interface Entry {
  id: string;
  table: 'email' | 'email_send';
  graphId: string;
  action: MailAction;
}

const changes: Partial<Record<MailAction, object>> = {
  read: { isRead: true },
  unread: { isRead: false },
  flag: { flag: { flagStatus: 'flagged' } },
  unflag: { flag: { flagStatus: 'notFlagged' } },
};
const moves: Partial<Record<MailAction, string>> = {
  delete: 'deleteditems',
  spam: 'junkemail',
  archive: 'archive',
  unarchive: 'inbox',
  undelete: 'inbox',
  unspam: 'inbox',
};

/** Does in a connected Outlook what the user did here. */
export function makeGraphWriteBack(app: App): (mail: Email | EmailSend, action: MailAction) => void {
  const add = makeQueue<Entry>(app, 'the write-back to Outlook', (entries) => _graphFlushWrites(app, entries));
  return function _graphQueueWrite({ id, graphId }, action) {
    if (!graphId) return;
    app.use(recentWrites).queued(id);
    add({ id, table: id.startsWith('snd_') ? 'email_send' : 'email', graphId, action });
  };
}

async function _graphFlushWrites(app: App, entries: Entry[]): Promise<void> {
  /** A move gives a message a new id, also for what the same batch does to it next. */
  const moved = new Map<string, string>();
  for (const entry of entries) {
    const graphId = moved.get(entry.graphId) ?? entry.graphId;
    const newId = await write(app, graphId, entry.action).catch(() => undefined);
    if (newId && newId !== graphId) {
      moved.set(entry.graphId, newId);
      await app.store.patch(entry.table, entry.id, { graphId: newId }, { actor: 'sync' });
    }
    app.use(recentWrites).done(entry.id);
  }
}

async function write(app: App, graphId: string, action: MailAction): Promise<string | undefined> {
  const path = `/messages/${encodeURIComponent(graphId)}`;
  const destinationId = moves[action];
  if (!destinationId) {
    await askGraph(app, 'PATCH', path, changes[action]);
    return undefined;
  }
  return ((await (await askGraph(app, 'POST', `${path}/move`, { destinationId })).json()) as GraphAnswer).id;
}
