import { unescape } from 'node:querystring';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { mailHtml, type MailHtml } from '../../shared/mail-html.ts';
import type { AnyMail, Email, EmailSend } from '../../shared/message.ts';
import { holdsTags } from '../../shared/signature.ts';
import { mailFiles } from '../door.ts';
import { findMail } from '../find-mail.ts';
import { longestBody, longestPlain, textOfHtml } from '../mime/parse-message.ts';
import { isDrawable, isShownIn } from '../mime/parts.ts';
import { _emlStripHtml } from '../mime/strip-html.ts';
import { _sanitizeEmailHtml } from './safe-html.ts';

/** A telephone's photographs have 2 to 8 MB. */
const longestPicture = 10_000_000;
/** Of all together, as text: a mail may name one picture any number of times. */
const longestPictures = 30_000_000;

/** A picture that came with a mail, as an address that holds it; empty when there is none to show. */
function pictureOf(app: App, mail: Email | EmailSend, cid: string): string {
  const at = mail.attachments?.findIndex((file) => file.cid === unescape(cid)) ?? -1;
  const mime = mail.attachments?.[at]?.mime ?? '';
  const bytes = isDrawable(mime) ? app.use(mailFiles).read(mail, at) : null;
  const whole = bytes && Buffer.concat([...bytes]);
  return whole && whole.length <= longestPicture ? `data:${mime};base64,${whole.toString('base64')}` : '';
}

/** Puts the pictures that came with a mail into its text, where it names them by their `cid:`. */
function withPictures(app: App, mail: Email | EmailSend, html: string): string {
  const known = new Map<string, string>();
  let room = longestPictures;
  return html.replace(/cid:([^"'\s>)]+)/g, (name, cid: string) => {
    const picture = known.get(cid) ?? pictureOf(app, mail, cid);
    known.set(cid, picture);
    if (picture.length > room) return name;
    room -= picture.length;
    return picture || name;
  });
}

/** What is left to open by itself: a picture in the text is seen there. */
function filesOf({ attachments = [] }: Email | EmailSend, html: string): MailHtml['files'] {
  return attachments.flatMap(({ name, mime = '', inline, cleared, cid = '' }, idx) =>
    name && !inline && !cleared && !isShownIn(html, cid) ? [{ idx, name, mime }] : [],
  );
}

/** A letter of some thirty pages. */
const htmlRead = 100_000;

/** Only what a person wrote is worth reading out of its HTML again. */
export function wholeText({ plainAll, body = '', html = '', mailClass }: AnyMail): string {
  const isCut = plainAll ? plainAll.length === longestPlain : body.length === longestBody;
  return (isCut && !mailClass && _emlStripHtml(html.slice(0, htmlRead))) || plainAll || body;
}

const longestWords = 20_000;

/** What a stored mail says, without markup: synced mail and the app's own keep their words in different fields. */
export function wordsOf({ bodyText, body, html, snippet }: AnyMail): string {
  const written = bodyText || body || html || snippet || '';
  return holdsTags(written) ? textOfHtml(written) : written.slice(0, longestWords);
}

export const answerMailHtml: Answered = answer(mailHtml, { id: z.string() }, ({ id }, app) => {
  const found = findMail(app.store, id);
  return found ? shownHtml(app, found.mail) : refuse(404, 'This email is not there any more.');
});

export function shownHtml(app: App, mail: Email & EmailSend & { bodyHtml?: string }): MailHtml {
  const stored = mail.html || mail.bodyHtml || mail.plainAll || mail.body || mail.bodyText || '';
  const html = _sanitizeEmailHtml(app.gather('mail').reduce((written, hooks) => hooks.beforeShown?.(written, app) ?? written, stored));
  const isCut = !mail.html && mail.plainAll?.length === longestPlain;
  const shown = withPictures(app, mail, html) + (isCut ? '<p><i>This email goes on in your mailbox.</i></p>' : '');
  return { ok: true, files: filesOf(mail, html), html: shown, remote: /(?:src="|url\(['"]?)https?:/i.test(html) };
}
