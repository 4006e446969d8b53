import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { figure, pill } from '#core/page/kit/marks.ts';
import { capital } from '#core/shared/capital.ts';
import { cellText, ownerPostWords, sourceWords } from '#book/records/shared/cell-value.ts';
import { isRefType, readRef, refBeside } from '#book/records/shared/ref-routes.ts';
import { singularInSentence } from '#book/records/shared/type-label.ts';
import { fmtPhoneUS, telOf } from '#book/records/shared/phone-number.ts';
import { clockText } from '#book/records/shared/time-of-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { normalizeUrl, shownAddress } from '#book/records/shared/web-address.ts';
import { _grp, _num, _trim } from '../band/figures.ts';
import { _rcDate } from '../band/stat.ts';

function link(address: string, words: string): Html {
  const outside = /^https?:/i.test(address) && { target: '_blank', rel: 'noopener noreferrer' };
  return html`<a${attributes({ href: address, class: 'link', ...outside })}>${words}</a>`;
}

/** The name of the record that a field points at, which leads there. Older records hold the reference in the field itself. */
function reference(key: string, text: string): Html {
  const drawn = on._edtRefCtx;
  const companion = drawn ? refBeside(drawn._type, drawn, key) : '';
  const target = companion || (readRef(text) ? text : '');
  if (!target) return html`<span title="${text}">${text}</span>`;
  const type = readRef(target)?.[0] ?? '';
  const words = companion ? text : `Open the ${singularInSentence(type, on._edtDef(type))}`;
  return html`<button${attributes({ type: 'button', class: 'link', title: `Open ${text}`, 'data-own': 1, onclick: call('_refOpen', target) })}>${words}</button>`;
}

/** A key in small letters, as the app stores it. */
const keyWords = (text: string): string => capital(text.replaceAll('_', ' '));
/** The fields that hold something else than what a reader is told. */
const inWords: { readonly [key: string]: (text: string) => string } = {
  event_type: keyWords,
  vertical: keyWords,
  eventFormat: keyWords,
  source: sourceWords,
  ownerAbsentee: ownerPostWords,
};

/** A value as a reader sees it: an address leads there, figures are set as figures. */
export function writeValue(key: string, value: unknown, type: string): Html {
  if (typeof value === 'boolean') return html`<span>${value ? 'Yes' : 'No'}</span>`;
  const text = cellText(value).trim();
  const number = _num(value);
  if (isRefType(type)) return reference(key, text);
  if (type === 'url' && normalizeUrl(text)) return link(/^https?:/i.test(text) ? text : `https://${text}`, shownAddress(text));
  if (type === 'email') return link(`mailto:${text}`, text);
  if (type === 'phone' && /\d/.test(text)) return html`<a href="${telOf(text)}" class="link num">${fmtPhoneUS(text)}</a>`;
  if (type === 'currency' && number !== undefined) return figure(fullMoney(number));
  if (type === 'percent' && number !== undefined) return figure(`${_trim(number)}%`);
  if (type === 'number' && number !== undefined) return figure(_grp(number));
  if (type === 'pill') return pill(capital(text), 'muted');
  if (Object.hasOwn(inWords, key)) return html`<span>${inWords[key]!(text)}</span>`;
  const date = type === 'date' ? _rcDate(key, value) : undefined;
  const tone = date?.color === '#dc2626' ? 'late' : date?.color ? 'soon' : '';
  return date ? html`<span title="${date.rel}">${figure(date.text, tone)}</span>` : html`<span title="${text}">${clockText(text)}</span>`;
}
