import type { App } from '#core/server/app.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import { _emailThreadSegments } from '#mail/mailbox/shared/reading/segments.ts';

const longest = 50_000;
/** Some ten pages, which are read in one step. */
const longestLetter = 20_000;

export const bodyOf = (mail: AnyMail): string => mail.bodyText || mail.body || mail.html || mail.snippet || '';

/** Programs break, mark and link quoted lines in their own ways. */
const lettersOf = (text: string): string => text.replace(/\[cid:[^\]]*\]|https?:\S+|[^\p{L}\p{N}]+/gu, '').toLowerCase();

/**
 * A reply without the history below it, where the mails that it answers tell the same: a thread would else be remembered
 * once for each of its mails. One with answers among the quoted lines stays whole.
 */
export function withoutToldHistory(text: string, earlier: () => readonly string[]): string {
  const [own, ...quoted] = _emailThreadSegments(text);
  if (!own?.text || !quoted.length || !lettersOf(text).includes(lettersOf(own.text))) return text;
  const told = earlier().map(lettersOf);
  return quoted.every((one) => told.some((mail) => mail.includes(lettersOf(one.text)))) ? own.text : text;
}

/** The texts of the last mails on file that one answers; each quotes those before it. */
function answeredBy({ store }: App, { inReplyTo = '', references = '' }: AnyMail): string[] {
  const names = new Set(`${references} ${inReplyTo}`.match(/[^<>\s]+/g));
  const wanted = JSON.stringify([...names].slice(-4).flatMap((name) => [name, `<${name}>`]));
  return (['email', 'email_send'] as const).flatMap((table) => {
    store.ensureTable(table);
    const sql = `SELECT coalesce(nullif(data ->> '$.bodyText', ''), data ->> '$.body', '') AS text FROM ${table}
      WHERE ${indexedValue('messageId')} IN (SELECT value FROM json_each(?))
        AND NOT ifnull(data ->> '$.inboxHidden', 0) AND ifnull(data ->> '$.deletedAt', '') = ''`;
    return store.rawAll<{ text: string }>(sql, [wanted]).map(({ text }) => text);
  });
}

/** What a mail says that is not on file before it. */
export function newWordsOf(app: App, mail: AnyMail): string {
  const { _emlStripHtml, wholeText } = app.use(mailReading);
  const body = bodyOf(mail).slice(0, longest);
  const words = /<(p|div|br|table)\b/i.test(body) ? _emlStripHtml(body) : body;
  const isReply = _emailThreadSegments(words).length > 1;
  if (isReply || mail.mailClass) return withoutToldHistory(words, () => answeredBy(app, mail));
  // The record's text ends after two pages, and a long letter does not.
  const whole = wholeText(mail);
  return whole.length > words.length ? _emailThreadSegments(whole.slice(0, longestLetter))[0]?.text || words : words;
}
