// What guests are told of their own registration. A mail that can't go is noted in the log, and never undoes a seat.
import { reasonOf } from '#core/server/trouble.ts';
import { cancelIcs, localIcs, type InvitedGuest } from '#packs/events/server/calendar-files.ts';
import type { PublishedPage } from '#packs/events/shared/function.ts';
import { cancelMail, noticeBody, type Notice, type NoticeParts, waitingWords } from '#packs/events/shared/notice-mail.ts';
import { whenLine } from '#packs/events/shared/when-line.ts';
import type { Cloud } from '../cloud.ts';
import { addressOf } from '../mail.ts';
import { calendarType } from '../system-mail/index.ts';
import { isFull, pageAddress } from './pages.ts';
import type { Guest } from './registrations.ts';

async function mail(
  cloud: Cloud,
  page: PublishedPage,
  { email: to }: Guest,
  notice: Notice,
  file?: { name: string; text: string },
): Promise<boolean> {
  const attachments = file?.text ? [{ filename: file.name, contentType: calendarType(file.text), content: file.text }] : [];
  const from = { name: page.fromName || 'Events', address: addressOf(cloud.sender) };
  try {
    await cloud.sendMail({ to, from, ...(page.replyTo && { replyTo: page.replyTo }), ...notice, attachments });
    return true;
  } catch (error) {
    cloud.log(`[events] a guest was not written to: ${reasonOf(error)}`);
    return false;
  }
}

/** How often a guest was told to take the event off their calendar. */
function cancellations({ db }: Cloud, { token, id }: Guest): number {
  return (db.prepare('SELECT count FROM event_cancellations WHERE token = ? AND id = ?').pluck().get(token, id) as number) ?? 0;
}

function entryOf(cloud: Cloud, page: PublishedPage, guest: Guest): InvitedGuest {
  const { token, email: to, name } = guest;
  const { startsAt, days, meetMins, calendarDomain, calendarSequence = 0, title, fromName, location, address, brand } = page;
  return {
    startMs: startsAt,
    days,
    to,
    meetMins,
    token,
    domain: calendarDomain,
    // Who comes after all is invited anew: calendars ignore what counts less than the cancellation did.
    sequence: calendarSequence + 2 * cancellations(cloud, guest),
    title,
    fromName,
    from: page.organizer || addressOf(cloud.sender),
    name,
    nowMs: cloud.now(),
    joinUrl: brand.page?.virtual?.joinUrl,
    location,
    address,
    pageUrl: pageAddress(cloud, token),
  };
}

const accentOf = ({ brand }: PublishedPage): string => brand.accent;
/** Where and when, and how to get out again. */
function facts(cloud: Cloud, { when, location, address, brand }: PublishedPage, { token, id, key }: Guest): NoticeParts['lines'] {
  const virtual = brand.page?.virtual;
  const place = [location, address].filter(Boolean).join(', ') || virtual?.label;
  const join = virtual?.joinUrl;
  const page = pageAddress(cloud, token);
  return [
    ...(when ? [{ text: whenLine(when), muted: true }] : []),
    ...(place ? [{ text: place, muted: true }] : []),
    ...(join ? [{ text: 'Join online', link: join }] : []),
    { text: 'See the event page', link: page },
    { text: 'Can’t make it? Cancel your registration', link: `${page}?cancel=${id}&key=${key}`, muted: true },
  ];
}

export function mailConfirmation(cloud: Cloud, page: PublishedPage, guest: Guest): Promise<boolean> {
  const [closing] = page.blocks.filter((block) => block.kind === 'closing');
  const calendar = localIcs(entryOf(cloud, page, guest));
  const lines = [
    { text: (closing?.on && closing.text) || 'You have a seat.', rich: true },
    ...facts(cloud, page, guest),
    ...(calendar ? [{ text: 'The attached invitation puts it on your calendar.', muted: true }] : []),
  ];
  const body = noticeBody({ accent: accentOf(page), eyebrow: 'You’re registered', title: page.title, name: guest.name, lines });
  return mail(cloud, page, guest, { subject: `You’re registered — ${page.title}`, ...body }, { name: 'invite.ics', text: calendar });
}

export function mailWaiting(cloud: Cloud, page: PublishedPage, guest: Guest, position: number): Promise<boolean> {
  const lines = [
    { text: waitingWords(position, isFull(cloud, guest.token, page)) },
    ...facts(cloud, page, guest).filter(({ text }) => text !== 'Join online'),
  ];
  const body = noticeBody({ accent: accentOf(page), eyebrow: 'On the waiting list', title: page.title, name: guest.name, lines });
  return mail(cloud, page, guest, { subject: `You’re on the waiting list — ${page.title}`, ...body });
}

export function mailCancelled(cloud: Cloud, page: PublishedPage, guest: Guest): Promise<boolean> {
  const text = cancelIcs(entryOf(cloud, page, guest));
  const sql = 'INSERT INTO event_cancellations VALUES (?, ?, 1) ON CONFLICT DO UPDATE SET count = count + 1';
  cloud.db.prepare(sql).run(guest.token, guest.id);
  const { title, when } = page;
  const notice = cancelMail({
    title,
    when: whenLine(when),
    name: guest.name,
    accent: accentOf(page),
    ics: Boolean(text),
    replyTo: Boolean(page.replyTo),
  });
  return mail(cloud, page, guest, notice, { name: 'cancel.ics', text });
}
