import type { App } from '#core/server/app.ts';
import type { MailAction } from '../door.ts';
import { directionOf, type AnyMail } from '../../shared/message.ts';
import { askGraph, type GraphAnswer, type GraphError } from '../graph/api.ts';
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
    const mail = isConnected && app.store.get(tableOf(entry.id), entry.id);
    const newId = mail && mail.graphId && (await writeTo(app, mail, mail.graphId, entry.action).catch(unlessPassing));
    if (newId && newId !== mail.graphId) await app.store.patch(tableOf(entry.id), entry.id, { graphId: newId }, { actor: 'sync' });
    done([entry]);
  }
}

/** Gives the id that the message has now. Where another program has moved it, it is looked for. */
async function writeTo(app: App, mail: AnyMail, graphId: string, action: MailAction): Promise<string> {
  const isSent = directionOf(mail, tableOf(mail.id)) === 'out';
  const destinationId = isSent && moves[action] === 'inbox' ? 'sentitems' : moves[action];
  try {
    return await write(app, graphId, action, destinationId);
  } catch (error) {
    const movedTo = (error as GraphError).status === 404 && mail.messageId && (await findAgain(app, mail.messageId));
    if (!movedTo) throw error;
    return write(app, movedTo, action, destinationId);
  }
}

async function findAgain(app: App, messageId: string): Promise<string | undefined> {
  const query = new URLSearchParams({ $filter: `internetMessageId eq '${messageId.replaceAll("'", "''")}'`, $select: 'id' });
  const { value = [] } = (await (await askGraph(app, 'GET', `/messages?${query}`)).json()) as { value?: { id: string }[] };
  return value[0]?.id;
}

async function write(app: App, graphId: string, action: MailAction, destinationId: string | undefined): Promise<string> {
  const path = `/messages/${encodeURIComponent(graphId)}`;
  if (!destinationId) {
    await askGraph(app, 'PATCH', path, changes[action]);
    return graphId;
  }
  return ((await (await askGraph(app, 'POST', `${path}/move`, { destinationId })).json()) as GraphAnswer).id ?? graphId;
}
