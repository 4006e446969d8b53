/** Read, flagged, archived, done and deleted. What a mailbox knows of these is written back to it. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Config } from '#core/shared/config.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { sending, writeBack, type MailAction } from '#mail/mailbox/server/door.ts';
import { _zvSendClass, wasSent, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { _emailProviderEff } from '#mail/mailbox/shared/providers.ts';
import { flagColour } from '../shared/message.ts';
import {
  archiveMessages,
  deleteMessages,
  discardDraft,
  flagMessages,
  markDone,
  markMessage,
  markRead,
  setDirection,
  type Mark,
} from '../shared/routes.ts';
import { changeMail, messageIds, noMail, type Change } from './mail.ts';

type ActionOf = (before: AnyMail) => MailAction | undefined;

async function apply(app: App, ids: string[], change: Change, actionOf?: ActionOf): Promise<{ ok: true; updated: number } | Reply> {
  const { found, updated } = await changeMail(app, ids, change, (mail) => {
    const action = actionOf?.(mail);
    if (action) app.use(writeBack).queue(mail, action);
  });
  return found ? { ok: true, updated } : noMail();
}

const oneOrMany = z.union([z.object({ messageIds }), z.object({ messageId: z.string() })]);
const idsOf = (sent: z.infer<typeof oneOrMany>): string[] => ('messageIds' in sent ? sent.messageIds : [sent.messageId]);

const isOwn = (mail: AnyMail): boolean => wasSent(mail) || mail.status === 'sent';

const marks: Record<Mark, Partial<AnyMail>> = {
  replied: { replied: true },
  forwarded: { forwarded: true },
  noreply: { noreply: true },
  // It waits among the replies again, too.
  noreply_off: { noreply: false, triaged: false },
};

/** The service that learns of spam from a mail's move; empty for a mailbox of any other. */
function serviceOf({ graphId, gmailId, imapUid, accountEmail }: AnyMail, config: Config): string {
  if (graphId) return 'Outlook';
  const linked = config.extraInboxes?.find(({ email }) => email.toLowerCase() === accountEmail);
  const provider = gmailId ? 'gmail' : imapUid && (linked ? linked.provider || 'gmail' : _emailProviderEff(config));
  return provider === 'gmail' ? 'Gmail' : provider === 'outlook' ? 'Outlook' : '';
}

async function remove(app: App, ids: string[], spam: boolean): Promise<{ ok: true; updated: number; told?: string } | Reply> {
  const [at, config] = [new Date(app.now()).toISOString(), app.loadConfig()];
  let told = '';
  // What the user answered in that conversation goes with it, but would teach the service that they send spam themselves.
  const isSpam = (mail: AnyMail): boolean => spam && !isOwn(mail);
  const hide: Change = (mail) => !mail.deletedAt && { inboxHidden: true, deletedAt: at, ...(isSpam(mail) && { spamAt: at }) };
  const done = await apply(app, ids, hide, (mail) => {
    if (!isSpam(mail)) return 'delete';
    told ||= serviceOf(mail, config);
    return 'spam';
  });
  return spam && 'ok' in done ? { ...done, told } : done;
}

/** Only what the user deleted comes back; a bounce stays hidden as it was. */
const bringBack: Change = ({ deletedAt, isBounce }) =>
  Boolean(deletedAt) && { inboxHidden: isBounce || undefined, deletedAt: undefined, spamAt: undefined };

/** Every field that tells which way a mail went says the same, and its other party is on the other line. */
function turned(direction: 'inbound' | 'outbound'): Change {
  const isOut = direction === 'outbound';
  const opposite = isOut ? ['in', 'inbound', 'received'] : ['sent', 'out', 'outbound'];
  return ({ kind = '', status = '', from, to }) => ({
    dir: isOut ? 'out' : 'in',
    direction,
    addr: _emailHeaderAddrs(isOut ? to : from)[0]?.email,
    ...(opposite.includes(kind) && { kind: undefined }),
    ...(isOut && status === 'received' && { status: 'sent' }),
  });
}

export const stateRoutes: Answered[] = [
  answer(setDirection, { id: z.string(), direction: z.enum(['inbound', 'outbound']) }, async ({ id, direction }, app) => {
    const { found } = await changeMail(app, [id], turned(direction));
    return found ? { ok: true } : noMail();
  }),
  answer(markRead, { messageIds, unread: z.boolean() }, ({ messageIds: ids, unread }, app) => {
    const change: Change = (mail) => Boolean(mail.inboxUnread) !== unread && !(unread && isOwn(mail)) && { inboxUnread: unread };
    return apply(app, ids, change, () => (unread ? 'unread' : 'read'));
  }),
  answer(markMessage, { id: z.string(), flag: z.enum(['replied', 'forwarded', 'noreply', 'noreply_off']) }, ({ id, flag }, app) =>
    apply(app, [id], () => marks[flag]),
  ),
  answer(flagMessages, oneOrMany.and(z.object({ color: z.string().regex(flagColour, 'that is no color') })), ({ color, ...sent }, app) => {
    const change: Change = ({ flagColor = '' }) => flagColor !== color && { flagColor: color || undefined };
    // A mailbox knows no colours, so a change of colour is no news to it.
    return apply(app, idsOf(sent), change, ({ flagColor }) => (color ? (flagColor ? undefined : 'flag') : 'unflag'));
  }),
  answer(archiveMessages, oneOrMany.and(z.object({ archived: z.boolean() })), async ({ archived, ...sent }, app) => {
    const changed: string[] = [];
    const change: Change = ({ inboxArchived = false }) => inboxArchived !== archived && { inboxArchived: archived };
    // Sent mail never lay in the mailbox's inbox, and must not come back to it.
    const done = await apply(app, idsOf(sent), change, (mail) => {
      changed.push(mail.id);
      return isOwn(mail) ? undefined : archived ? 'archive' : 'unarchive';
    });
    return 'ok' in done ? { ...done, changed } : done;
  }),
  answer(markDone, { messageIds, done: z.boolean() }, ({ messageIds: ids, done }, app) =>
    apply(app, ids, ({ inboxDone = false }) => inboxDone !== done && { inboxDone: done }),
  ),
  answer(
    deleteMessages,
    { messageIds, undo: z.boolean().optional(), spam: z.boolean().optional() },
    ({ messageIds: ids, undo, spam }, app) =>
      undo ? apply(app, ids, bringBack, ({ spamAt }) => (spamAt ? 'unspam' : 'undelete')) : remove(app, ids, spam === true),
  ),
  answer(discardDraft, { id: z.string() }, async ({ id }, { store, use }) => {
    const draft = store.get('email_send', id);
    if (!draft) return refuse(404, 'This draft is not there any more.');
    if (_zvSendClass(draft) !== 'unsent') return refuse(409, 'This email has been sent already.');
    await store.patch('email_send', id, { status: 'discarded', inboxHidden: true });
    await use(sending).draftDiscarded(id);
    return { ok: true };
  }),
];
