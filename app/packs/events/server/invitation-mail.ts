/** The invitation that tells what the event's page tells, in the colours of its accent. */
import { xmlText } from '#core/shared/xml-text.ts';
import { text } from '#book/records/shared/first-text.ts';
import type { EventRecord } from '../shared/event.ts';
import { defaultBlocks } from '../shared/page-design.ts';
import { _evRichText } from '../shared/rich-text.ts';
import { inline, inviteContent, invitePalette } from './invite-look.ts';

interface Parts {
  accent: string;
  font: string;
  footer: string;
  /** The host's logo, and the header picture with its size; both may be missing. */
  logo: string;
  picture?: { url: string; w: number; h: number } | undefined;
  event: EventRecord;
  /** When and where. */
  facts: string[];
  /** HTML: what the host writes, the event's description, and the hosts. */
  words: string;
  about: string;
  people: string;
  button: { label: string; url: string };
}

export function invitationOf({ accent, font, footer, logo, picture, event, facts, words, about, people, button }: Parts): string {
  const look = invitePalette(accent);
  const { intro, agenda, callout } = inviteContent(event.pageBlocks?.length ? event.pageBlocks : defaultBlocks());
  const title = (given: string): string => `<h2 style="margin:24px 0 8px;font-size:16px;line-height:1.3">${xmlText(given)}</h2>`;
  const cell = 'valign="top" style="padding:9px 12px 9px 0;font-size:14px;line-height:1.45';
  const rows = agenda.map(
    (row) =>
      `<tr>${row.time ? `<td ${cell};white-space:nowrap;font-weight:bold">${xmlText(row.time)}</td>` : ''}<td ${cell}"${row.time ? '' : ' colspan="2"'}><strong>${inline(row.title)}</strong>${row.desc ? `<br><span style="color:${look.muted}">${inline(row.desc)}</span>` : ''}</td></tr>`,
  );
  const answers = callout?.items.map(({ q, a }) => `<p style="margin:8px 0 4px"><strong>${xmlText(q)}</strong></p>${_evRichText(a)}`) ?? [];
  const press = button.url
    ? `<p style="margin:20px 0"><a href="${xmlText(button.url)}" style="display:inline-block;padding:12px 22px;background:${look.hero};color:${look.heroText};font-weight:bold;text-decoration:none">${xmlText(button.label)}</a></p>`
    : '';
  const tagline = text(event.inviteTagline);
  return `<div style="max-width:600px;margin:0 auto;font-family:${xmlText(font)};font-size:14px;line-height:1.55;color:${look.ink}">
${picture ? `<img src="${xmlText(picture.url)}" alt="" width="${picture.w}" height="${picture.h}" style="display:block;margin:0 auto">` : ''}
<table role="presentation" width="100%" cellpadding="0" cellspacing="0"><tr><td bgcolor="${look.hero}" style="padding:32px 28px;background:${look.hero};color:${look.heroText}">
${logo ? `<img src="${xmlText(logo)}" alt="" style="display:block;max-width:160px;max-height:40px;margin:0 0 20px">` : ''}
<h1 style="margin:0;font-size:28px;line-height:1.2;color:${look.heroText}">${xmlText(text(event.name))}</h1>
${tagline ? `<p style="margin:10px 0 0;font-size:16px;color:${look.heroSoft}">${xmlText(tagline)}</p>` : ''}
${facts
  .filter(Boolean)
  .map((fact) => `<div style="margin-top:10px;font-weight:bold;color:${look.heroText}">${xmlText(fact)}</div>`)
  .join('')}
</td></tr></table>
<div style="padding:24px 0 0">${words}${press}${about}${intro.join('')}</div>
${rows.length ? `${title('Agenda')}<table role="presentation" width="100%" cellpadding="0" cellspacing="0" style="border-top:1px solid ${look.tintLine}">${rows.join('')}</table>` : ''}
${callout ? `<div style="margin-top:24px;padding:16px 18px;background:${look.tint};border:1px solid ${look.tintLine}"><strong>${xmlText(callout.title)}</strong>${answers.join('')}</div>` : ''}
${people ? `${title('Hosted by')}${people}` : ''}
<div style="margin-top:16px">{{signature}}</div>
<div style="border-top:1px solid ${look.tintLine};margin-top:22px;padding-top:12px;font-size:12px;color:${look.muted}">${xmlText(footer)}</div>
</div>`;
}
