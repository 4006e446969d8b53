/** What was settled elsewhere while a proposal of it waited: nobody should be asked for it again. */
import type { App } from '#core/server/app.ts';
import { behindTheScenes, eachInSteps, pause } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import { activitiesWith } from '#book/notes/server/door.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { replies } from '#day/briefs/server/door.ts';
import { bare } from '#mail/inbox/shared/turns/threads.ts';
import { findMail, mailIndex } from '#mail/mailbox/server/door.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { wasSettled } from '#mail/mailbox/shared/message.ts';
import { _ownMailIdentity, isOfOwnFirm } from '#mail/mailbox/shared/own-mail.ts';
import { addressesIn, isSameSubject, MailBook, mailOf, meetingBooked, type Mail } from '../shared/mail-book.ts';
import type { Proposal } from '../shared/proposal.ts';
import { wasDeletedOrMerged } from './chat-gate.ts';
import { proposals, type Job } from './door.ts';
import { people } from './people.ts';
import { change, dropDraft, lostItsRecord, stored } from './rows.ts';

export function mailAt({ store }: App, id: string): Mail | undefined {
  const found = findMail(store, id);
  return found && mailOf(found.mail);
}

/** "Thanks in advance!" takes nothing back of what was asked before. */
const isThanks = (words: string): boolean => /^(?:many thanks|thanks?|thx|cheers)\b[^?]{0,50}$/i.test(words.trim());

/** Whether a mail waits no more because of what came in since: its writer asked something newer, or a colleague answered them. */
async function isPast(app: App, { from, at, row }: Mail, since: readonly Mail[]): Promise<boolean | string> {
  if (!since.length) return false;
  const waiting = await app.use(replies).waiting({ addresses: new Set([from]) });
  if (waiting.some(({ id }) => id === row.id)) return false;
  const isAskedAnew = waiting.some(
    ({ date, subject, snippet }) => Date.parse(date) > at && isSameSubject(subject, row.subject) && !isThanks(snippet),
  );
  if (isAskedAnew) return 'They have written again since. The agents’ next run answers that.';
  return since.some((mail) => mail.from !== from);
}

/** Whether nobody needs the user's answer to a mail any more, or the words for why. */
async function isDealtWith(app: App, asked: Mail): Promise<boolean | string> {
  if (wasSettled(asked.row)) return true;
  const [{ messageId = '' }, own, book] = [asked.row, _ownMailIdentity(app.loadConfig()), new MailBook()];
  await eachInSteps(await app.use(mailIndex).mails(), ({ tbl, id, dir, bok, addr, irt, at }) => {
    if (Date.parse(at) < asked.at) return false;
    const isAnswer = irt && (dir === 'in' ? isOfOwnFirm(own, addr) : bare(irt) === bare(messageId));
    if (id === asked.row.id || !(isAnswer || addr === asked.from)) return true;
    // Of what lists don't show, such as drafts, only a colleague's answer counts.
    for (const row of app.store.findLeanIds(tbl, [id])) if (bok || row.syncedFromInstall) book.add(mailOf(row));
    return true;
  });
  return (
    book.answered(asked) ||
    isPast(
      app,
      asked,
      book.with(asked.from).filter(({ isIn }) => isIn),
    )
  );
}

/** Whether a meeting with a person stands since they asked for one. */
export async function isBooked({ store }: App, type: string, personId: string, since: number): Promise<boolean> {
  const person = type === 'contact' || type === 'lead' ? store.get(type, personId) : null;
  if (!person) return false;
  const { id, email = '', companyId = '' } = person;
  const theirs = { contactId: [id], companyId: companyId ? [companyId] : [] };
  const mails = await store.findAny('email', { ...theirs, addr: email ? [email.trim().toLowerCase()] : [] });
  const activities = await activitiesWith(store, [id], { companyId: theirs.companyId });
  return meetingBooked(mails.map(mailOf), activities, { id, email, companyId }, since);
}

/** The mails with the recipients of a proposal's draft since it was made, the newest first. */
async function mailsSince(app: App, { preview, at }: Proposal): Promise<IndexedMail[]> {
  const [addresses, found] = [addressesIn(preview?.kind === 'email' && preview.to), [] as IndexedMail[]];
  if (!addresses.length) return found;
  await eachInSteps(await app.use(mailIndex).mails(), (mail) => {
    if (mail.at <= at) return false;
    if (mail.bok && addresses.includes(mail.addr)) found.push(mail);
    return true;
  });
  return found;
}

/** Nobody is asked for a mail that could not be sent: all its recipients asked for none by now, or have left. */
function hasNobodyLeft(app: App, { preview, action }: Proposal): boolean {
  const isDraft = preview?.kind === 'email' && action?.draftId;
  const { ok, optedOut } = isDraft ? people(app, addressesIn(preview.to)) : { ok: [], optedOut: 0 };
  return optedOut > 0 && !ok.length;
}

function jobOf(app: App, { event }: Proposal): Job | undefined {
  return app
    .gather('agentJobs')
    .flat()
    .find(({ name }) => event === `qvl.${name}`);
}

/** The words for why, where its job has some. */
export async function isOvertaken(app: App, proposal: Proposal): Promise<boolean | string> {
  const { kind, entityType, entityId, at, payload, action } = proposal;
  if (lostItsRecord(app, proposal) || hasNobodyLeft(app, proposal) || (await wasDeletedOrMerged(app, proposal))) return true;
  const isOver = await jobOf(app, proposal)?.isOver?.(proposal, { app, mails: () => mailsSince(app, proposal) });
  if (isOver) return isOver;
  if (action?.type === 'field_update' && isTableName(entityType))
    return firstText(app.store.get(entityType, entityId) ?? {}, text(action['field'])) !== text(action['before']);
  const asked = mailAt(app, text(payload?.['mailId']));
  const isSettled = asked && (await isDealtWith(app, asked));
  if (isSettled) return isSettled;
  return kind === 'qvl.meeting_reply' && isBooked(app, entityType, entityId, Number(payload?.['askedAt']) || Date.parse(at));
}

/** Ends the wait of a proposal that was overtaken, or leaves what is still to be done of it. */
export async function settleOvertaken(app: App, proposal: Proposal): Promise<void> {
  const rest = lostItsRecord(app, proposal) ? undefined : jobOf(app, proposal)?.besidesMail?.(proposal, app);
  if (!rest) return void (await app.use(proposals).end(proposal.id, 'it no longer applies'));
  const row = stored(app, proposal.id);
  if (row?.status !== 'pending' || row.claimedAt) return;
  await change(app, proposal.id, rest);
  await dropDraft(app, proposal);
}

export async function endOvertaken(app: App): Promise<void> {
  for (const proposal of await app.use(proposals).pending()) {
    await pause();
    if (!proposal.claimedAt && (await isOvertaken(app, proposal))) await settleOvertaken(app, proposal);
  }
}

/** A mail that is just leaving settles its own proposal first. */
const afterWrites = 3000;
const due = new WeakSet<App>();

/** Looks once, shortly after whatever was written. */
export function followWrites({ table }: Write, app: App): void {
  if (table === 'automation_pending' || due.has(app)) return;
  due.add(app);
  app.after('ending what was settled by hand', afterWrites, () => {
    due.delete(app);
    return behindTheScenes(() => endOvertaken(app));
  });
}
