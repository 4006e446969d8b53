/** Sends the buyers who came by the agent's link a page of their own. */
import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { ownName } from '#core/shared/self.ts';
import type { Proposal } from '#ai/agents/shared/proposal.ts';
import { firstNameOf, greetedAs } from '#book/contacts/shared/called-name.ts';
import { text } from '#book/records/shared/first-text.ts';
import { isWaitingDraft, sendDraft } from '#day/briefs/shared/send-draft.ts';
import { messages } from '#outreach/texts/server/door.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { noteInvite } from '#zones/mails/server/door.ts';
import { createBuyerZone, publishBuyerZone } from '../../shared/buyer-zone.ts';
import type { FindInbox, sendFind } from '../../shared/find/find.ts';
import { searches } from '../matching/searches.ts';
import { _bzZonesForContact } from '../zones/zone-records.ts';
import { SOURCE } from './filing.ts';

export type Sent = NonNullable<typeof sendFind.answer> | Reply;

/** Who was sent their page needs no invite to it. */
async function noteInvited(app: App, contactId: string, at: string): Promise<void> {
  const page = _bzZonesForContact(app, contactId).find(isLive);
  const rooms = page ? await app.store.find('prospect_room', { entityId: page.id }) : [];
  for (const { id, content } of rooms) {
    const [ref] = Object.entries(content?.viewers ?? {}).find(([, reader]) => reader.id === contactId) ?? [];
    if (ref) noteInvite(app, id, ref, at);
  }
}

/** Whatever still offers to send it waits no longer. */
async function sentTheirPage(app: App, id: string, sentAt: string): Promise<void> {
  const row = await app.store.patch('find_inbox', id, { sentAt }, { actor: 'system' });
  if (row) await noteInvited(app, row.contactId, sentAt);
  const offer = row?.proposalId ? (app.store.get('automation_pending', row.proposalId) as Proposal | null) : null;
  // One that is being carried out, or was handed over with its draft, is settled there.
  if (offer?.status !== 'pending' || offer.claimedAt || offer.action?.draftId) return;
  await app.store.patch('automation_pending', offer.id, { status: 'ran', resolvedAt: sentAt }, { actor: 'system' });
}

/** When the mail with their page left, also by "Waiting on you" or by the user's own mail program; empty before that. */
export async function whenSent(app: App, { id, sentAt = '', draftId = '' }: FindInbox): Promise<string> {
  const draft = sentAt ? null : app.store.get('email_send', draftId);
  if (!draft || !/^(?:sent|superseded|handed_off)$/.test(text(draft.status))) return sentAt;
  const leftAt = text(draft.sentAt) || new Date(app.now()).toISOString();
  await sentTheirPage(app, id, leftAt).catch(() => {});
  return leftAt;
}

/** The composer has sent the mail with their page; its draft is gone by now. */
export async function pageLeftByComposer(draftId: string, app: App): Promise<void> {
  for (const { id, sentAt } of await app.store.find('find_inbox', { draftId }))
    if (!sentAt) await sentTheirPage(app, id, new Date(app.now()).toISOString());
}

/** Publishes the buyer's page. The agent may have put them on their partner's meanwhile, or deleted the one made for them. */
async function pageOfTheirs(app: App, { contactId, zoneId }: FindInbox): Promise<NonNullable<typeof publishBuyerZone.answer> | Refused> {
  const pages = _bzZonesForContact(app, contactId);
  const own = pages.find(isLive) ?? pages.find((zone) => zone.id === zoneId) ?? pages[0];
  const made = own ? { ok: true as const, id: own.id } : await app.api(createBuyerZone, { contactIds: [contactId] });
  return made.ok ? app.api(publishBuyerZone, { id: made.id }) : made;
}

async function letterWith(app: App, { needId }: FindInbox, first: string, url: string): Promise<string> {
  // Homes may have come and gone since they wrote.
  const need = app.store.get('buyer_need', needId);
  const { high = 0, mid = 0 } = need ? (await app.use(searches)._bnMatches(need)).counts : {};
  const fitting = high + mid;
  const found = fitting ? ` It begins with ${counted(fitting, 'home')} that ${fitting === 1 ? 'fits' : 'fit'} what you told me.` : '';
  const letter = `Hi ${first},\n\nThank you for telling me what you are looking for. I made you a page of your own, and it follows the market by itself.${found}\n\n${url}\n\nStar what you like, and ask me anything right there.`;
  return [letter, firstNameOf(ownName(app.loadConfig()))].filter(Boolean).join('\n\n');
}

/** Sends from the agent's mailbox; what was sent before is not sent again. */
export async function sendTheirPage(app: App, id: string): Promise<Sent> {
  const { store } = app;
  const row = store.get('find_inbox', id);
  const contact = row && store.get('contact', row.contactId);
  if (!row || !contact) return refuse(404, 'This buyer is not on file any more.');
  if (row.sentAt) return { ok: true, note: 'it had been sent already' };
  if (!contact.email) return refuse(409, 'This buyer left no email address. Write to them by phone.');
  const written = store.get('email_send', row.draftId ?? '');
  // What the user made of the mail in the composer goes from there.
  if (written?.kind === 'user_draft' && isWaitingDraft(written))
    return { ok: true, handoff: true, draftId: written.id, proposalId: row.proposalId, reason: 'You edited this email' };
  const published = await pageOfTheirs(app, row);
  if (!published.ok) return refuse(502, published.error);
  const url = published.links[contact.id] || published.url;
  const draftId = row.draftId || newId('FindDraft-', 5);
  const first = greetedAs(contact) || 'there';
  const body = await letterWith(app, row, first, url);
  const mail = { id: draftId, to: contact.email, contactEmail: contact.email, contactId: contact.id, subject: 'Your home search', body };
  await store.put('email_send', { ...mail, kind: 'qvl', source: SOURCE, status: 'generated' }, { actor: 'system' });
  await store.patch('find_inbox', id, { draftId }, { actor: 'system' });
  const gone = await app.api(sendDraft, { id: draftId });
  if (!gone.ok) return refuse(502, gone.error);
  if (gone.eml)
    return { ok: true, handoff: true, draftId, proposalId: row.proposalId, reason: 'zovira could not send from your address on its own' };
  await sentTheirPage(app, id, new Date(app.now()).toISOString());
  const texted =
    row.textOk &&
    !app.store.get('contact', contact.id)?.textOptOut &&
    (await app
      .use(messages)
      ._imsgSendText(text(contact.phone), `Hi ${first}, your home search page is ready: ${url}`)
      .catch(() => false));
  return { ok: true, note: `emailed to ${contact.email}${texted ? ' and texted' : ''}` };
}
