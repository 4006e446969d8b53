// The mail that tells a buyer of homes which fit them.
import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import { ownName } from '#core/shared/self.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { text } from '#book/records/shared/first-text.ts';
import type { Followup } from '#mail/templates/shared/template.ts';
import { _applyEmailVarMap, type MergeVars } from '#mail/templates/shared/merge-variables.ts';
import { BN_NUM } from '../../shared/criteria.ts';

export interface MailedHome {
  address?: string;
  town?: string;
  /** As it is shown. */
  price?: string;
  beds?: string | number;
  baths?: string | number;
  sqft?: string | number;
  propertyType?: string;
  why?: readonly string[];
  /** The home on the buyer's own page. */
  url?: string;
}
export interface MailContext {
  first: string;
  count: number;
  /** The agent's own opening line. */
  note?: string;
  /** A block for each home, as `_mqBlock` gives it. */
  blocks: readonly string[];
  zoneUrl?: string;
  /** HTML; the place for it, which the send fills, when absent. */
  signature?: string;
  firstAddress?: string;
}
export interface ComposedMail {
  subject: string;
  body: string;
}

export const _MQ_TPL_ID = 'tpl-new-matches';
const _MQ_TPL_DEFAULT = {
  subject: '{{count}} {{homeword}} picked for you',
  body: 'Hi {{FirstName}},\n\n{{intro}}\n\n{{homes}}\n\n{{zone}}\n\n{{signature}}',
};
const marksHomes = /\{\{\s*homes\s*\}\}/i;

/** Escapes for HTML, and keeps what looks like a token from being filled when the mail leaves. */
export const _mqEsc = (given: string): string => xmlText(given).replaceAll('{{', '&#123;&#123;');
/** How a letter ends: with the saved signature, which the send fills in, else with the sender's name. */
export const signedBy = (config: Config): string => (config.signature?.trim() ? '{{signature}}' : _mqEsc(ownName(config)));
export const _mqLead = (count: number): string =>
  count === 1 ? 'A home came up that fits what you are looking for:' : `${count} homes came up that fit what you are looking for:`;
export const _mqSubject = (count: number, firstAddress = ''): string =>
  count === 1 && firstAddress
    ? `A home that fits you: ${firstAddress}`
    : `${counted(count, 'home')} that ${count === 1 ? 'fits' : 'fit'} you`;

const grey = 'margin:0;font-size:13px;color:#55607a';
const around = (inside: string): string =>
  `<div style="font-family:-apple-system,BlinkMacSystemFont,Segoe UI,Helvetica,Arial,sans-serif;font-size:15px;color:#14181f;line-height:1.55">${inside}</div>`;
const lineTo = (url: string): string =>
  `Everything I am watching for you is on <a href="${_mqEsc(url)}" style="color:#7c3aed">your Rudi Zadu</a>.`;
/** A link that a page or a person gave is one only where it leads to the web. */
const webAddress = (url = ''): string => (/^https?:\/\//i.test(url) ? url : '');
export const zoneLine = (url = ''): string => webAddress(url) && lineTo(url);

export function _mqBlock({ address, town, price, beds, baths, sqft, propertyType, why = [], url }: MailedHome): string {
  // Land has none of either.
  const facts = [
    Number(beds) !== 0 && beds && `${beds} bd`,
    Number(baths) !== 0 && baths && `${baths} ba`,
    BN_NUM(sqft) && `${BN_NUM(sqft).toLocaleString('en-US')} sq ft`,
    propertyType,
  ];
  const known = facts.filter(Boolean).map((fact) => _mqEsc(String(fact)));
  const line = [price && `<b>${_mqEsc(price)}</b>`, ...known].filter(Boolean).join(' · ');
  const reasons = why.slice(0, 3).map(_mqEsc).join(' · ');
  const link = webAddress(url);
  const parts = [
    `<p style="margin:0;font-size:16px"><b>${_mqEsc(address || 'A home')}</b></p>`,
    town && `<p style="${grey}">${_mqEsc(town)}</p>`,
    line && `<p style="margin:6px 0 0">${line}</p>`,
    reasons && `<p style="${grey};margin-top:4px">${reasons}</p>`,
    link &&
      `<p style="margin:12px 0 0"><a href="${_mqEsc(link)}" style="display:inline-block;padding:9px 16px;border-radius:8px;background:#7c3aed;color:#ffffff;font-weight:700;text-decoration:none">See it in your Rudi Zadu</a></p>`,
  ];
  return `<table role="presentation" width="100%" cellpadding="0" cellspacing="0" style="margin:0 0 14px;background:#f7f9fd;border:1px solid #e3e8f2;border-radius:12px"><tr><td style="padding:14px 16px">${parts.filter(Boolean).join('')}</td></tr></table>`;
}

/** The usual body. Every name and note in it is text, whatever it holds. */
export function _mqBody(first: string, blocks: readonly string[], note = '', zoneUrl = ''): string {
  const closing = zoneLine(zoneUrl) && `<p style="${grey}">${zoneLine(zoneUrl)}</p>`;
  const opening = _mqEsc(note.trim() || _mqLead(blocks.length)).replaceAll('\n', '<br>');
  return around(`<p>Hi ${_mqEsc(first.trim() || 'there')},</p><p>${opening}</p>${blocks.join('')}${closing}`);
}

/** The template of these mails, which belongs to the user once it is there. */
export async function _mqEnsureTemplate({ store, log }: App): Promise<Followup | undefined> {
  const known = store.get('followup', _MQ_TPL_ID);
  if (known) return known;
  try {
    const description = 'Sent when you email buyers the homes that fit them. {{homes}} is where the listing blocks go.';
    const made = await store.put('followup', { id: _MQ_TPL_ID, name: 'New matches', description, ..._MQ_TPL_DEFAULT });
    log(`[matches] seeded the New matches template (${_MQ_TPL_ID})`);
    return made;
  } catch {
    return undefined;
  }
}

/** Whether the sender's name, which stands in for a signature, is written above the place for it already. */
function isSigned(body: string, signature: string): boolean {
  const [above = '', ...rest] = body.split(/\{\{\s*signature\s*\}\}/i);
  const text = above.replace(/<[^>]*>|&nbsp;/g, ' ').trimEnd();
  return rest.length > 0 && signature !== '' && text.endsWith(signature);
}

/** The mail from the template; nothing when that has no place for the homes. */
export function _mqCompose(template: Pick<Followup, 'subject' | 'body'> | undefined, context: MailContext): ComposedMail | undefined {
  const { first, count, note, blocks, zoneUrl, signature = '{{signature}}', firstAddress } = context;
  const body = template?.body ?? '';
  if (!marksHomes.test(body)) return undefined;
  const name = first.trim() || 'there';
  const vars: MergeVars = {
    FirstName: name,
    firstName: name,
    count: String(count),
    homeword: count === 1 ? 'home' : 'homes',
    intro: note?.trim() || _mqLead(count),
    homes: blocks.join(''),
    zone: zoneLine(zoneUrl),
    signature: isSigned(body, signature) ? '' : signature,
  };
  // The homes, the link and the signature are markup; all else is text.
  const merged = _applyEmailVarMap(body, vars, '', { into: 'html', markup: ['homes', 'zone', 'signature'] });
  const paragraphs = merged
    .split(/\n{2,}/)
    .map((part) => part.trim())
    .filter(Boolean)
    .map((part) => (/^<(?:table|div|p|a)\b/i.test(part) ? part : `<p style="margin:0 0 14px">${part.replaceAll('\n', '<br>')}</p>`));
  const subject = _applyEmailVarMap(text(template?.subject) || _MQ_TPL_DEFAULT.subject, vars, '', { into: 'subject' }).trim();
  return { subject: subject || _mqSubject(count, firstAddress), body: around(paragraphs.join('')) };
}
