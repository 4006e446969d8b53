/** The words and the look of the mails that an event makes for itself. */
import type { App } from '#core/server/app.ts';
import { readableOn } from '#core/shared/colour.ts';
import type { Config } from '#core/shared/config.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { _evDateOf, _evGcalLink } from '#day/calendar/shared/event-clock.ts';
import { type EventRecord, placeOf } from '../shared/event.ts';
import { _evFieldKeysOf } from '#day/calendar/shared/event-time.ts';
import { lastDayOf } from '#outreach/sequences/shared/event-times.ts';
import type { EventBrand, HostGroup } from '../shared/page-design.ts';
import { _evRichText } from '../shared/rich-text.ts';
import { roomOf, type EventRoom } from '../shared/room.ts';
import { whenLine } from '../shared/when-line.ts';
import { invitationOf } from './invitation-mail.ts';
import { lookOf } from './invite-look.ts';
import { _evBrandFor, pageHostsOf } from './page-payload.ts';
import { _evVirtualOf, alsoOnline, guestTime, throughLast, whereOf } from '../shared/virtual.ts';

/** The event's day in words, with its time where the text doesn't hold it already. */
export function _evWhenWords(event: EventRecord): string {
  const day = throughLast(event, firstText(event, 'when', 'date'));
  const words = whenLine(day);
  const time = text(event[_evFieldKeysOf(event).time]);
  return words !== day && time && !words.includes(time) ? whenLine(`${day} · ${guestTime(event)}`) : words;
}

const isPicture = (logo: string): boolean =>
  /^data:image\/(?:png|jpe?g|gif|webp);/i.test(logo) || (/^https:\/\//i.test(logo) && !/\.svg(?:[?#]|$)/i.test(logo));

/** Mail programs show no SVG, so such a logo is replaced by its picture. */
export function _evMailLogo({ logo }: Pick<EventBrand, 'logo'>, config: Config): string {
  const [url, png, own] = ['orgLogoUrl', 'orgLogoPng', 'orgLogo'].map((key) => firstText(config, key));
  const isDrawn = /^https:\/\/[^?#]+\.svg(?:[?#]|$)/i.test(url ?? '') && /^data:image\/png;/i.test(png ?? '');
  return [logo, isDrawn ? png : url, own, png].find((one) => one && isPicture(one)) ?? '';
}

function groupCard({ name, logo, url, people }: HostGroup): string {
  const head = `${isPicture(logo) ? `<img src="${xmlText(logo)}" alt="" height="22" style="height:22px;vertical-align:middle;margin-right:8px">` : ''}<strong>${xmlText(name)}</strong>`;
  const title = /^https:\/\//i.test(url) ? `<a href="${xmlText(url)}" style="color:inherit;text-decoration:none">${head}</a>` : head;
  const lines = people.map(
    (one) =>
      `<div style="margin-top:8px">${xmlText(one.name)}${one.title ? `<br><span style="color:#5b6475">${xmlText(one.title)}</span>` : ''}</div>`,
  );
  return `<div style="border:1px solid #e3e8f2;padding:12px 14px;font-size:13px;line-height:1.45">${name ? title : ''}${lines.join('')}</div>`;
}

/** The hosts, at most two of their sides in a row. */
export function _evPeopleCards(groups: readonly HostGroup[]): string {
  if (!groups.length) return '';
  const width = groups.length > 1 ? 50 : 100;
  const cells = groups.map((group) => `<td width="${width}%" valign="top" style="padding:0 6px 12px 0">${groupCard(group)}</td>`);
  const rows = cells.flatMap((cell, at) =>
    width === 100 || at % 2 === 0 ? [`<tr>${cell}${width === 50 ? (cells[at + 1] ?? '<td width="50%"></td>') : ''}</tr>`] : [],
  );
  return `<table role="presentation" width="100%" cellpadding="0" cellspacing="0" style="margin-top:8px">${rows.join('')}</table>`;
}

export interface MailKind {
  /** Behind the event's name in the template's, and known by it. */
  tail: string;
  subject(name: string): string;
  /** Plain text with lists. */
  words(name: string): string;
  /** The words of the button to the event's page. */
  button?: string;
  /** Shows what the event is about, and who hosts it. */
  tells?: boolean;
  /** Leaves day and place out, once the event is over. */
  isOver?: boolean;
  /** Offers to put the day on the guest's calendar. */
  calendar?: boolean;
  /** What it says where nobody registers, such as of an open house. */
  walkIn?: Pick<MailKind, 'words'> & Partial<Pick<MailKind, 'subject' | 'button'>>;
}

/** What the mails of one event share. */
export interface MailLook {
  brand: EventBrand;
  logo: string;
  groups: HostGroup[];
  event: EventRecord;
  when: string;
  place: string;
  joinUrl: string;
  /** The header picture in the size of a mail. */
  picture: EventRoom['mailImage'];
}

/** The link that puts an event on a guest's calendar, as its mails bear it. */
function calendarLink(event: EventRecord): string {
  const [name, url] = [firstText(event, 'name', 'title'), firstText(event, 'eventUrl', 'registrationUrl')];
  const date = _evDateOf(event);
  return _evGcalLink(name, date, placeOf(event) || _evVirtualOf(event).joinUrl, url, date && lastDayOf(event, date));
}

/** What a mail tells of day and place, as it stands in its HTML; each of them as a whole. */
export function factsIn(event: EventRecord): string[] {
  return [
    ...[calendarLink(event), _evVirtualOf(event).joinUrl].map((link) => link && `href="${xmlText(link)}"`),
    ...[_evWhenWords(event), whereOf(event), alsoOnline(event)].map((fact) => fact && `>${xmlText(fact)}<`),
  ];
}

export async function mailLookOf(app: App, event: EventRecord): Promise<MailLook> {
  const config = app.loadConfig();
  const brand = await _evBrandFor(app, event);
  const { hostGroups: groups } = await pageHostsOf(app, event);
  const picture = event.eventUrl ? roomOf(config.eventRooms ?? [], event)?.mailImage : undefined;
  const { joinUrl } = _evVirtualOf(event);
  return { brand, logo: _evMailLogo(brand, config), groups, event, when: _evWhenWords(event), place: whereOf(event), joinUrl, picture };
}

export function mailOf(look: MailLook, given: MailKind): { subject: string; body: string } {
  const { brand, logo, groups, event, when, place, joinUrl, picture } = look;
  const kind = event.walkIn ? { ...given, ...given.walkIn } : given;
  const name = firstText(event, 'name', 'title');
  const url = firstText(event, 'eventUrl', 'registrationUrl');
  // Who has a seat gets the link itself.
  const online = joinUrl && !kind.tells ? '' : alsoOnline(event);
  if (kind.tells && lookOf(event) === 'invitation') {
    const shown = { words: _evRichText(kind.words(name)), about: _evRichText(text(event.description)), people: _evPeopleCards(groups) };
    const button = { label: kind.button ?? '', url };
    const { accent, font, footer } = brand;
    const facts = [when, place, online];
    const parts = { accent, font, footer: footer || name, logo, picture, event, facts, button, ...shown };
    return { subject: kind.subject(name), body: invitationOf(parts) };
  }
  const facts = kind.isOver
    ? []
    : [when, place, online].filter(Boolean).map((fact) => `<div style="font-weight:bold">${xmlText(fact)}</div>`);
  const join = joinUrl && !kind.isOver && !kind.tells ? `<div><a href="${xmlText(joinUrl)}">Join online</a></div>` : '';
  const entry = kind.calendar ? calendarLink(event) : '';
  const calendar = entry && `<div><a href="${xmlText(entry)}">Add it to your calendar</a></div>`;
  const button =
    kind.button && url
      ? `<p style="margin:20px 0"><a href="${xmlText(url)}" style="display:inline-block;padding:12px 20px;background:${brand.accent};color:${readableOn(brand.accent)};font-weight:bold;text-decoration:none">${xmlText(kind.button)}</a></p>`
      : '';
  const body = `<div style="max-width:560px;margin:0 auto;font-family:${xmlText(brand.font)};font-size:14px;line-height:1.55;color:#0e1729">
<div style="height:4px;background:${brand.accent}"></div>
${logo ? `<img src="${xmlText(logo)}" alt="" style="display:block;max-width:180px;max-height:48px;margin:20px 0 0">` : ''}
<h1 style="margin:20px 0 16px;font-size:24px;line-height:1.25">${xmlText(name)}</h1>
${_evRichText(kind.words(name))}${facts.length || join ? `<div style="margin:0 0 14px">${facts.join('')}${join}${calendar}</div>` : ''}
${button}${kind.tells ? _evRichText(text(event.description)) + _evPeopleCards(groups) : ''}
<div style="margin-top:16px">{{signature}}</div>
<div style="border-top:1px solid #e3e8f2;margin-top:22px;padding-top:12px;font-size:12px;color:#5b6475">${xmlText(brand.footer || name)}</div>
</div>`;
  return { subject: kind.subject(name), body };
}
