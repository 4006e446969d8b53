/** Mail about an event to its own people; each gets a copy of their own. */
import type { App } from '#core/server/app.ts';
import type { MailPurpose } from '#mail/mailbox/shared/outgoing.ts';
import { _seqCloud } from '#outreach/tracking/server/door.ts';
import type { MailFile, QueueResult } from '#outreach/tracking/shared/hosted.ts';
import { teammates } from '#team/sync/server/door.ts';
import { keptElsewhere } from '#zones/links/shared/page-links.ts';
import type { EventRecord } from '../../shared/event.ts';
import { onRoster } from '../../shared/evening/ratings.ts';
import type { TeamPerson } from '../../shared/routes.ts';
import { _evFromNameFor, _evReplyToFor, eventTeam } from '../page-payload.ts';
import { isOnPage } from '../guests.ts';
import { isHostedElsewhere } from '../records.ts';
import { askEvents } from '../service.ts';

export interface OwnMail {
  purpose: MailPurpose;
  /** Given where a mail may be tried again: under one id it goes once. */
  id?: string;
  to: string;
  subject: string;
  html: string;
  text: string;
  file?: MailFile | undefined;
}
/** `lost`: no answer came. `held`: the person is not to be written to. */
export type Relayed = { ok: true; fileSkipped: boolean } | { ok: false; error: string; lost?: boolean; held?: boolean };

export async function _evSeqRelay(app: App, event: EventRecord, { file, ...mail }: OwnMail): Promise<Relayed> {
  const config = app.loadConfig();
  const item = {
    id: `evn-${crypto.randomUUID()}`,
    sendAt: app.now(),
    kind: 'event',
    ...mail,
    fromName: _evFromNameFor(event, config),
    replyTo: _evReplyToFor(event, config),
  };
  const result = await app.use(_seqCloud).hand(config, '/seqSend', { ...item, files: file ? [file] : [] });
  const { ok, error = 'not sent', lost = false, held = false } = result;
  // A relay of before says that it left the files out.
  const { filesSkipped: fileSkipped = false } = result as QueueResult & { filesSkipped?: boolean };
  return ok || error === 'already sent' ? { ok: true, fileSkipped } : { ok: false, error, lost, held };
}

interface Mailed {
  sent: string[];
  failed: string[];
  /** Who is not to be written to, and why. */
  held: string[];
  fileSkipped: boolean;
  isLost: boolean;
}

/** One mail after the other; whoever isn't reached doesn't keep it from the others. */
export async function mailAll(app: App, event: EventRecord, mails: readonly OwnMail[]): Promise<Mailed> {
  const all: Mailed = { sent: [], failed: [], held: [], fileSkipped: false, isLost: false };
  for (const mail of mails) {
    const answer = await _evSeqRelay(app, event, mail);
    if (answer.ok) {
      all.sent.push(mail.to);
      all.fileSkipped ||= answer.fileSkipped;
    } else {
      all[answer.held ? 'held' : 'failed'].push(`${mail.to}: ${answer.error}`);
      all.isLost ||= answer.lost === true;
    }
  }
  return all;
}

/** The hosts who can be written to. */
export async function hostsOf(app: App, event: EventRecord): Promise<TeamPerson[]> {
  return (await eventTeam(app, event)).filter(({ role, email }) => role === 'host' && email);
}

/** Each host's own link to the check-in page, and the user's; those who are hosts no more lose theirs. */
export async function checkinLinks(app: App, event: EventRecord): Promise<{ name: string; email: string; link: string }[] | string> {
  if (!event.eventToken && isHostedElsewhere(app, event))
    return keptElsewhere(event, 'this event’s page', app.use(teammates).ownInstalls());
  if (!event.eventToken) return 'Publish the event page first: the check-in page belongs to it.';
  const { userName = '', userEmail = '' } = app.loadConfig();
  const hosts = (await hostsOf(app, event)).map(({ id, name, email }) => ({ id, name, email }));
  const own = userEmail.toLowerCase();
  if (own && !hosts.some(({ email }) => email === own)) hosts.push({ id: 'organizer', name: userName || own, email: own });
  const leads = await app.store.find('lead', { eventId: event.id });
  const byHand = leads.filter((lead) => !isOnPage(app, lead) && onRoster(lead));
  const guests = byHand.map(({ id, name = '', email = '', company = '' }) => ({ id, name, email, company }));
  const answer = await askEvents(app, 'hostLinks', { eventToken: event.eventToken, hosts, guests });
  if (!answer.ok) return answer.error;
  return hosts.map(({ id, name, email }) => ({ name, email, link: answer.links[id] ?? '' }));
}

/** The copy of one reader: the event's page under their own link. */
export function _evYourLink(html: string, text: string, base: string, personId: string): { html: string; text: string } {
  if (!base) return { html, text };
  const own = `${base}?ref=${encodeURIComponent(personId)}`;
  return { html: html.replaceAll(base, own), text: text.replaceAll(base, own) };
}
