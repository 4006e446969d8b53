import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { applyStates, type MailState } from '../sync/apply-states.ts';
import type { Intake } from '../sync/intake.ts';
import { nameOwnSend } from '../sync/own-send.ts';
import type { Place, Places } from '../sync/place.ts';
import { _get, type GmailMessage } from './api.ts';
import { parseMessage } from './message.ts';

type Listed = Pick<GmailMessage, 'id' | 'labelIds'>;
interface ListPage {
  messages?: Listed[];
  nextPageToken?: string;
}
/** The message as it is now, and the labels that came or went. */
interface LabelChange {
  message: Listed;
  labelIds?: string[];
}
interface HistoryPage {
  history?: { messagesAdded?: { message: Listed }[]; labelsAdded?: LabelChange[]; labelsRemoved?: LabelChange[] }[];
  nextPageToken?: string;
}
interface Changes {
  added: string[];
  changed: Listed[];
  /** Put into the inbox only now, such as those that were no spam after all. */
  movedIn: string[];
}

const folder = 'gmail-api';
/** So far back goes who was away for longer than Gmail remembers. */
const mostPages = 20;

/** Brings in what is new in a Gmail mailbox; one question when nothing is. */
export async function syncMailbox(app: App, places: Places, token: string, intake: Intake, depth: number): Promise<void> {
  const readAt = app.now();
  const { emailAddress, historyId } = await _get<{ emailAddress: string; historyId: string }>(app, 'gmailUrl', '/users/me/profile', token);
  const account = emailAddress.toLowerCase();
  const before = places.read(account, folder);
  const place: Place = { validity: '', next: 0, mark: historyId, pending: before?.pending ?? [] };
  if (before?.mark !== historyId) {
    const { added, changed, movedIn } = (before && (await changesSince(app, token, before.mark))) || {
      added: await newest(app, token, depth, before ? mostPages : 1),
      changed: [],
      movedIn: [],
    };
    const unknown = await applyLabels(app, changed, readAt);
    place.pending = [...new Set([...added, ...movedIn.filter((id) => unknown.has(id)), ...place.pending])];
    places.write(account, folder, place);
  }
  for (const id of place.pending) {
    const stranger = await takeMessage(app, token, account, id, intake).catch((error: Error) => {
      places.failed(account, folder, id);
      throw error;
    });
    if (stranger) places.leaveOut(account, folder, id, stranger);
    places.done(account, folder, [id]);
  }
}

/**
 * The newest messages that are not on file yet, back to the first page with one that is: Gmail forgets after a week what has
 * changed.
 */
async function newest(app: App, token: string, depth: number, pages: number): Promise<string[]> {
  const known = await knownIds(app);
  const ids: string[] = [];
  for (const label of ['INBOX', 'SENT']) {
    let page: string | undefined = '';
    for (let read = 0; page !== undefined && read < pages; read += 1) {
      const query = new URLSearchParams({ labelIds: label, maxResults: String(depth), ...(page && { pageToken: page }) });
      const listed: ListPage = await _get<ListPage>(app, 'gmailUrl', `/users/me/messages?${query}`, token);
      const { messages = [], nextPageToken } = listed;
      const fresh = messages.filter(({ id }) => !known.has(id));
      ids.push(...fresh.map(({ id }) => id));
      page = fresh.length === messages.length ? nextPageToken : undefined;
    }
  }
  return ids;
}

async function knownIds({ store }: App): Promise<Set<string>> {
  const ids = new Set<string>();
  await eachInSteps(await store.findLiteSoon('email', ['gmailId']), ({ gmailId }) => gmailId && ids.add(String(gmailId)));
  return ids;
}

/** Nothing when Gmail no longer knows what has changed since. */
async function changesSince(app: App, token: string, mark: string): Promise<Changes | undefined> {
  const changes: Changes = { added: [], changed: [], movedIn: [] };
  let page: string | undefined = '';
  while (page !== undefined) {
    const query = new URLSearchParams({ startHistoryId: mark, maxResults: '500', ...(page && { pageToken: page }) });
    const answer: HistoryPage | undefined = await _get<HistoryPage>(app, 'gmailUrl', `/users/me/history?${query}`, token).catch(ifGone);
    if (!answer) return undefined;
    for (const { messagesAdded = [], labelsAdded = [], labelsRemoved = [] } of answer.history ?? []) {
      changes.added.unshift(...messagesAdded.map(({ message }) => message.id));
      changes.changed.push(...[...labelsAdded, ...labelsRemoved].map(({ message }) => message));
      changes.movedIn.push(...labelsAdded.flatMap(({ message, labelIds }) => (labelIds?.includes('INBOX') ? message.id : [])));
    }
    page = answer.nextPageToken;
  }
  return changes;
}

/** Nothing for what Gmail no longer has. */
function ifGone(error: Error): undefined {
  if (!error.message.endsWith('(404)')) throw error;
}

/** Gives those of the messages that are not on file. */
async function applyLabels(app: App, changed: Listed[], readAt: number): Promise<ReadonlySet<string>> {
  const labels = new Map(changed.map(({ id, labelIds = [] }) => [id, labelIds]));
  if (!labels.size) return new Set();
  const states: MailState[] = [];
  await eachInSteps(await app.store.findLiteSoon('email', ['gmailId']), ({ id, gmailId }) => {
    const now = labels.get(String(gmailId ?? ''));
    if (!now) return;
    states.push({ id, isUnread: now.includes('UNREAD'), isFlagged: now.includes('STARRED'), isInInbox: now.includes('INBOX') });
    labels.delete(String(gmailId));
  });
  await applyStates(app, states, readAt);
  return new Set(labels.keys());
}

async function takeMessage(app: App, token: string, account: string, id: string, intake: Intake): ReturnType<Intake['take']> {
  // It may have been deleted since it was listed.
  const message = await _get<GmailMessage>(app, 'gmailUrl', `/users/me/messages/${encodeURIComponent(id)}?format=full`, token).catch(
    ifGone,
  );
  const { labelIds = [], threadId = '', internalDate } = message ?? {};
  if (!message || !(labelIds.includes('INBOX') || labelIds.includes('SENT')) || labelIds.includes('DRAFT')) return undefined;
  const [parsed, receivedAt] = [await parseMessage(app, token, message), new Date(Number(internalDate) || app.now())];
  if (labelIds.includes('SENT')) await nameOwnSend(app, parsed, { gmailId: id }, receivedAt);
  return intake.take({
    message: parsed,
    direction: labelIds.includes('INBOX') ? 'in' : 'out',
    account,
    handle: { gmailId: id, gmailThreadId: threadId },
    isUnread: labelIds.includes('UNREAD'),
    isFlagged: labelIds.includes('STARRED'),
    receivedAt,
  });
}
