import type { App } from '#core/server/app.ts';
import type { MailAction } from '../door.ts';
import { askGraph, type GraphAnswer } from '../graph/api.ts';
import { makeQueue, unlessPassing, type Entry, type WriteWay } from './queue.ts';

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

const tableOf = (id: string): 'email' | 'email_send' => (id.startsWith('snd_') ? 'email_send' : 'email');

/** Does in a connected Outlook what the user did here. */
export function makeGraphWriteBack(app: App): WriteWay {
  const queue = makeQueue(app, 'Outlook', (entries, done) => _graphFlushWrites(app, entries, done));
  return {
    retry: queue.retry,
    write: function _graphQueueWrite({ id, graphId }, action) {
      if (graphId) queue.add({ id, action });
    },
  };
}

async function _graphFlushWrites(app: App, entries: Entry[], done: (written: Entry[]) => void): Promise<void> {
  if (app.config.isLocked()) return;
  const isConnected = Boolean(app.loadConfig().outlookOAuth?.refreshToken);
  for (const entry of entries) {
    // Read anew each time: a move gives a message a new id, by which what was done next finds it.
    const graphId = isConnected && app.store.get(tableOf(entry.id), entry.id)?.graphId;
    const newId = graphId && (await write(app, graphId, entry.action).catch(unlessPassing));
    if (newId && newId !== graphId) await app.store.patch(tableOf(entry.id), entry.id, { graphId: newId }, { actor: 'sync' });
    done([entry]);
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
