import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Store } from '#core/server/store.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { directionOf, timeOf, type AnyMail, type Email } from '../../shared/message.ts';
import { readable } from '../../shared/reading/plain-body.ts';
import { _emailThreadSegments } from '../../shared/reading/segments.ts';
import { emailDetail, type MailDetail } from '../../shared/record-mail.ts';

const mostSegments = 40;
const longestSegment = 4000;

function segmentsOf({ body, html, snippet, from, addr, date, at }: AnyMail): MailDetail['segments'] {
  const sender = from || addr || '';
  return _emailThreadSegments(body || snippet || '', sender, date || at, firstAddress(sender))
    .slice(0, mostSegments)
    .map(({ who, date, email, text }) => ({ who, date, email, text: readable(text, Boolean(html)).slice(0, longestSegment) }));
}

/** A synced mail in the fields that the reader draws of the app's own. */
export function fromInboxRow(mail: Email): MailDetail {
  const isIn = directionOf(mail, 'email') === 'in';
  return {
    ...mail,
    direction: isIn ? 'inbound' : 'outbound',
    kind: mail.kind || (isIn ? 'inbound' : ''),
    body: firstText(mail, 'body', 'bodyText', 'text', 'html'),
    sentAt: timeOf(mail),
    from: mail.from ?? '',
    to: [mail.to ?? []].flat().join(', '),
    contactEmail: mail.contactEmail || (isIn && mail.addr) || '',
    segments: segmentsOf(mail),
    fromInbox: true,
  };
}

export function findInboxEmail(store: Store, id: string): MailDetail | null {
  const mail = store.get('email', id);
  return mail && fromInboxRow(mail);
}

export const answerEmailDetail: Answered = answer(emailDetail, { id: z.string() }, ({ id }, { store }) => {
  const email = store.get('email_send', id) ?? findInboxEmail(store, id);
  return email ? { ok: true, email } : refuse(404, 'This email is not on file any more.');
});
