// What all mails about zones are made of. They are laid out in tables, for some mail programs know no other way.
import { xmlText } from '#core/shared/xml-text.ts';
import { _utmTag } from '#outreach/tracking/shared/utm.ts';

export type Escaper = (text: string) => string;
export interface Letter {
  subject: string;
  text: string;
  html: string;
}

export const makersSite = 'https://zovira.com';
export const serviceLine = 'Zones by zovira - Quorvel., LLC';
export const muted = 'color:#667085';
export const boxed = 'border:1px solid #e4e7ec;border-radius:10px;padding:12px 14px';
export const capitals = 'font-size:11px;font-weight:700;letter-spacing:.08em;text-transform:uppercase;color:#667085';

/** `rows` are lists of whole cells. Many mail programs let a table take its type from nobody unless it says so. */
export function table(rows: string[][], style = 'width:100%'): string {
  return `<table role="presentation" cellpadding="0" cellspacing="0" style="font:inherit;${style}">${rows.map((cells) => `<tr>${cells.join('')}</tr>`).join('')}</table>`;
}

export function mailButton(label: string, url: string): string {
  const style =
    'display:inline-block;padding:10px 18px;border-radius:8px;background:#5b4bdb;color:#fff;font-weight:700;text-decoration:none;white-space:nowrap';
  return `<a href="${xmlText(url)}" style="${style}">${xmlText(label)}</a>`;
}

/** `src` names the mail in the link's tag. */
export function _zoneEmailFoot(src = ''): string {
  const url = _utmTag(`${makersSite}/zones`, 'zones_page', { content: src.slice(0, 80) || 'zones' });
  return `<p style="margin:28px 0 0;font-size:12px;${muted}"><a href="${xmlText(url)}" style="${muted}">Zones by zovira</a> - Quorvel., LLC</p>`;
}

export function mailPage(body: string, src: string): string {
  const font = 'font:15px/1.5 -apple-system,Segoe UI,Helvetica,Arial,sans-serif;color:#101828';
  return `<div style="max-width:600px;margin:0 auto;padding:24px;background:#fff;${font}">${body}${_zoneEmailFoot(src)}</div>`;
}
