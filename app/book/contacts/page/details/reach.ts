import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import type { CardContext } from '#core/page/sections.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { fmtPhoneUS, telOf } from '#book/records/shared/phone-number.ts';
import { normalizeLinkedinUrl, normalizeUrl, shownHost } from '#book/records/shared/web-address.ts';
import type { EmailCandidate } from '../../shared/contact.ts';
import { _hideField } from './hide-fields.ts';
import { _ctV } from './values.ts';

function addresses(context: CardContext): Html | '' {
  const { id, record } = context;
  const candidates = (Array.isArray(record['emailCandidates']) ? record['emailCandidates'] : []) as EmailCandidate[];
  const address = firstText(record, 'email') || candidates[0]?.address || '';
  if (!address) return '';
  const bounced = candidates.some((one) => one.address.toLowerCase() === address.toLowerCase() && one.deliverable === 'bounced');
  const own = {
    class: bounced ? 'link bounced cut' : 'link cut',
    href: `mailto:${address}`,
    title: bounced ? 'This address bounced' : address,
  };
  const more = {
    type: 'button',
    class: 'chip',
    title: `${candidates.length} addresses on file — manage`,
    onclick: call('_contactEmailsModal', id),
  };
  return html`<span>${icon('mail', 's')}<a${attributes(own)}>${address}</a>${candidates.length > 1 && !on._isMirror(context) && html`<button${attributes(more)}>+${candidates.length - 1}</button>`}</span>`;
}

function outside(href: string, words: string, title?: string): Html {
  return html`<a${attributes({ class: 'link cut', href, title, target: '_blank', rel: 'noopener noreferrer' })}>${words}</a>`;
}

function linkedIn(record: Fields): Html | '' {
  const address = normalizeLinkedinUrl(firstText(record, 'linkedinProfile', 'linkedIn', 'linkedin_url', 'linkedinUrl'));
  if (address) return html`<b>${outside(address, 'in ↗', 'LinkedIn')}</b>`;
  const name = displayName('contact', record);
  if (!name) return '';
  const firm = firstText(record, 'company') || (/@([^.]+)\./.exec(firstText(record, 'email'))?.[1] ?? '');
  const title = 'No LinkedIn on file — search for this person (paste the real URL into the LinkedIn field to replace this)';
  return html`<button${attributes({ type: 'button', class: 'chip', title, onclick: call('_ctFindLinkedIn', name.replaceAll('"', ''), firm) })}>in? ↗</button>`;
}

/** Looks for a person on LinkedIn. */
export function _ctFindLinkedIn(name: string, firm: string): void {
  on._zvLinkedInFind(name, firm, 'person');
}

/** How to reach a person, each way a press away. */
export function reachLine(context: CardContext): Html | '' {
  const { record } = context;
  const phone = fmtPhoneUS(_ctV(record, 'phone'));
  const site = normalizeUrl(record['url']);
  const consent = !on._isMirror(context) && on._ctTextConsentChip(record);
  const dialled = /\d/.test(phone) ? html`<a class="link num" href="${telOf(phone)}">${phone}</a>` : phone;
  const number = html`<span>${icon('phone', 's')}${dialled}</span>`;
  const ways = [
    _hideField('contact', 'email', addresses(context)),
    phone && _hideField('contact', 'phone', html`${number}${consent}`),
    _hideField('contact', 'url', site && outside(site, `${shownHost(site)} ↗`)),
    _hideField('contact', 'linkedinProfile', linkedIn(record)),
  ].filter(Boolean);
  return ways.length ? html`<p class="reach" id="contactLinks">${ways}</p>` : '';
}
