/** What every HTML mail gets on its way out: the unsubscribe footer, tracked links and a pixel, and a row once it has gone. */
import { randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { mintedKey } from '#core/server/config/minted.ts';
import { atEndOfBody, editHtml } from '#core/server/edit-html.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { type MailHooks, sending } from '#mail/mailbox/server/door.ts';
import { isPrivateSend } from '#mail/mailbox/shared/mailbox-side.ts';
import type { Tracked } from '#mail/mailbox/shared/outgoing.ts';
import { _trackClickBase, isTracking, unsubscribePage } from '../shared/hosted.ts';
import type { EmailTrack } from '../shared/track.ts';
import { deadAddresses, teamMail, trackedSends, trackingFigures, type SendDescription, type TrackedSends } from './door.ts';
import { contactAt } from './people.ts';
import { linkSignature, _trackPid } from './signing.ts';

type Recipients = string | readonly string[];

const addressesIn = (to: Recipients): string[] => _emailHeaderAddrs([to].flat().join(',')).map(({ email }) => email);
const firstRecipient = (to: Recipients): string => addressesIn(to)[0] ?? '';

export function _unsubHrefFor(config: Config, to: Recipients): string {
  const token = Buffer.from(`${config.installId ?? ''}:${firstRecipient(to)}`)
    .toString('base64')
    .replace(/=+$/, '');
  return `${address(config, 'siteBaseUrl')}${unsubscribePage}?c=${encodeURIComponent(token)}`;
}

/** Whom the link of an unsubscribe footer is about. */
export function _unsubAddress(href: string): string {
  const token = Buffer.from(URL.parse(href)?.searchParams.get('c') ?? '', 'base64').toString();
  return token.slice(token.indexOf(':') + 1);
}

const hasUnsubscribe = /data-zv-unsub=|\/u\?c=|>\s*unsubscribe\s*</i;
/** A template of another program may bring one whose address only that knew. */
const deadUnsubscribe = /(<a\b[^>]*?\shref=)(["'])\s*#?\s*\2([^>]*>\s*unsubscribe\s*<)/gi;
const usualReason = 'You’re receiving this because we’ve been in contact.';
const byReply = 'Reply with “unsubscribe” and we’ll take you off this list.';
const reasonIn = ({ unsubText }: Config): string => unsubText?.trim().slice(0, 300) || usualReason;

/**
 * Without tracking nobody would hear of a click, and of a mail to several nobody could tell whose it was: there the footer
 * asks for a reply.
 */
export function _unsubAppend(config: Config, html: string, to: Recipients): string {
  if (config.unsubEnabled === false || !html || hasUnsubscribe.test(html.replace(deadUnsubscribe, ''))) return html;
  const isHeard = isTracking(config) && address(config, 'siteBaseUrl') && addressesIn(to).length === 1;
  const href = xmlText(_unsubHrefFor(config, to));
  const linked = isHeard
    ? html.replace(deadUnsubscribe, (_, start: string, quote: string, end: string) => start + quote + href + quote + end)
    : html;
  if (linked !== html) return linked;
  const link = `<a href="${href}" style="color:#767676;text-decoration:underline">Unsubscribe</a>.`;
  const style = 'margin-top:24px;padding-top:10px;border-top:1px solid #e5e5e5;font:11px/1.5 Arial,sans-serif;color:#767676';
  const way = isHeard ? link : byReply;
  return atEndOfBody(html, `<div data-zv-unsub="1" style="${style}">${xmlText(reasonIn(config))} ${way}</div>`);
}

export const _trackLinkKeyEnsure = ({ config }: App): Promise<string> => mintedKey(config, 'trackLinkKey', 32);
export const trackingSecret = ({ config }: App): Promise<string> => mintedKey(config, 'trackSecret', 32);

const withQuery = (base: string, query: Record<string, string>): string =>
  `${base}${base.includes('?') ? '&' : '?'}${new URLSearchParams(query)}`;

/** What a sent mail is known by at the service. */
const _trackMintToken = (): string => randomBytes(12).toString('hex');

type Mail = Omit<Tracked, 'links'>;
export const trackedLink = (base: string, key: string, { pid, token }: Mail, url: string): string =>
  withQuery(base, { p: pid, t: token, u: url, s: linkSignature(key, pid, token, url) });

/** A link that is tracked already stands in a quoted mail, and goes on counting for that one. */
function _trackRewriteLinks(html: string, base: string, key: string, mail: Mail): { html: string; links: string[] } {
  const links = new Set<string>();
  const rewritten = editHtml(html, {
    attributes(tag, given) {
      const url = given['href']?.trim() ?? '';
      if (tag !== 'a' || !/^https?:\/\//i.test(url) || url.startsWith(base)) return undefined;
      links.add(url);
      return { ...given, href: trackedLink(base, key, mail, url) };
    },
  });
  return { html: rewritten, links: [...links] };
}

function _trackPixelTag(base: string, { pid, token }: Mail): string {
  return `<img src="${xmlText(withQuery(base, { p: pid, t: token }))}" width="1" height="1" alt="" style="border:0;width:1px;height:1px">`;
}

/** With the bare addresses that it went to, and the contact whom the first of them belongs to. */
async function resolved(app: App, info: SendDescription): Promise<SendDescription & { contactId: string }> {
  const to = addressesIn(info.to);
  return { ...info, to, contactId: info.contactId || (await contactAt(app, to[0] ?? '')) };
}

function rowOf(app: App, { token, pid, links }: Tracked, info: SendDescription & { contactId: string }): EmailTrack {
  const { subject, via, accountEmail = '', entityType = '', entityId = '', sequenceId = '', sequenceName = '', viewerKind = '' } = info;
  const [sentAt, toKey] = [info.sendAt || new Date(app.now()).toISOString(), firstRecipient(info.to)];
  const what = { subject, via, accountEmail: accountEmail.toLowerCase(), sentAt, links };
  const about = {
    contactId: info.contactId,
    entityType,
    entityId,
    sequenceId,
    sequenceName,
    stepNum: info.stepNum ?? null,
    totalSteps: info.totalSteps ?? null,
    viewerKind,
  };
  const figures = {
    openCount: 0,
    firstOpenAt: null,
    lastOpenAt: null,
    clickCount: 0,
    firstClickAt: null,
    lastClickAt: null,
    clickedLinks: [],
  };
  return { id: token, pid, to: [info.to].flat().filter(Boolean), toKey, ...what, ...about, ...figures };
}

export function makeTrackedSends(app: App): TrackedSends {
  return {
    _unsubAppend,
    async _trackPrepare(config, body) {
      const [key, secret] = body && isTracking(config) ? [await _trackLinkKeyEnsure(app), await trackingSecret(app)] : [];
      if (!key || !secret) return { html: body, trk: null };
      // The service counts nothing for an id that it has never heard of.
      if (!app.store.count('email_track')) await app.use(trackingFigures).sync();
      const ids = { pid: _trackPid(secret), token: _trackMintToken() };
      const { html, links } = _trackRewriteLinks(body, _trackClickBase(config), key, ids);
      return { html: atEndOfBody(html, _trackPixelTag(address(config, 'trackPixelBase'), ids)), trk: { ...ids, links } };
    },
    async _trackRecordSend(trk, given) {
      try {
        const info = await resolved(app, given);
        if (!info.sendAt) {
          const team = app.use(teamMail);
          app.after('the team’s journal', 0, () => team._tsJournalEmailOut(info));
          // By then the sender has put the mail on file.
          app.after('the sync of a sent mail', 3000, () => team._rsQueueMailAfterSend(info));
        }
        if (trk?.token) await app.store.put('email_track', rowOf(app, trk, info), { actor: 'system' });
      } catch (error) {
        app.log(`[track] a sent mail has no tracked row: ${reasonOf(error)}`);
      }
    },
  };
}

/**
 * A text without what tracks it for this install, or for the one that it replaced. The user reads their own mail, and answers that quote it, and is no
 * reader whose opens and clicks count; what they quote is tracked anew for whom it goes to.
 */
function _trackTakeOut(written: string, { trackSecret, handedTracking = [] }: Config): string {
  const secrets = [trackSecret, ...handedTracking.map(({ secret }) => secret)];
  const pids = secrets.flatMap((secret) => (secret ? _trackPid(secret) : [])).filter((pid) => written.includes(pid));
  if (!pids.length) return written;
  const pid = `(?:${pids.join('|')})`;
  return written
    .replace(new RegExp(`<img\\b[^>]*${pid}[^>]*>`, 'gi'), '')
    .replace(new RegExp(`https?://[^\\s"'<>]*${pid}[^\\s"'<>]*`, 'gi'), (tracked) => {
      const url = URL.parse(URL.parse(tracked.replaceAll('&amp;', '&'))?.searchParams.get('u') ?? '')?.href;
      return url ? (tracked.includes('&amp;') ? xmlText(url) : url) : tracked;
    });
}

export const sendHooks: MailHooks = {
  beforeShown: (written, { loadConfig }) => _trackTakeOut(written, loadConfig()),
  async beforeSend(message, app) {
    if (!message.html) return message;
    const saved = app.loadConfig();
    // Friends and dentists are on no list, and nobody counts what they open.
    const accountEmail = app.use(sending).leavesFrom(saved, message);
    if (message.purpose === 'personal' && isPrivateSend({ accountEmail }, saved)) return message;
    // The footer has to know as well: nobody hears of a press on a link that isn't tracked.
    const config = message.track === false ? { ...saved, trackOpens: false } : saved;
    const { to, cc = [], bcc = [] } = message;
    const withFooter = _unsubAppend(config, message.html, [...to, ...cc, ...bcc]);
    const { html, trk } = await app.use(trackedSends)._trackPrepare(config, withFooter);
    const text = message.text && withFooter !== message.html && { text: `${message.text}\n\n${reasonIn(config)} ${byReply}` };
    return { ...message, html, ...text, ...(trk && { tracked: trk }) };
  },
  async onSent({ to, subject, about, tracked }, { via, accountEmail, refused = [] }, app) {
    await app.use(trackedSends)._trackRecordSend(tracked, { ...about, to, subject, via, accountEmail });
    // The server has said so at once, and no report of it follows.
    for (const { address: dead, reason } of refused.filter(({ isDeadAddress }) => isDeadAddress))
      await app.use(deadAddresses).giveUp(await contactAt(app, dead), dead, reason);
  },
};
