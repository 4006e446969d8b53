import type { App } from '#core/server/app.ts';
import { text } from '#book/records/shared/first-text.ts';
import { homeAreas, LI_PAL_APP, LI_PAL_ZONE, _liEsc } from '#packs/homes/server/door.ts';
import { areaSections, type Area } from '#packs/homes/shared/home-records.ts';
import type { AreaFields } from '../shared/area-page.ts';

/** An area as buyers read of it; empty when nothing is written. In a mail it carries its own colours. */
export async function areaHtml(app: App, area: Area, fields: AreaFields, theme: string | undefined): Promise<string> {
  const pal = theme === 'app' ? LI_PAL_APP : LI_PAL_ZONE;
  const parts = areaSections.flatMap(([key, label]) => (text(fields[key]) ? [[label, text(fields[key])] as const] : []));
  if (!parts.length) return '';
  const { photo, credit, more = [] } = await app.use(homeAreas)._areaCoverOpts(area);
  const small = `margin:4px 0 0;font-size:11px;color:${pal.muted}`;
  const picture = (src: string, words: string): string =>
    `<img src="${_liEsc(src)}" alt="${_liEsc(words)}" style="display:block;width:100%;border-radius:8px">`;
  const paragraphs = (words: string): string =>
    words
      .split(/\n{2,}/)
      .map((one) => `<p style="margin:0 0 10px;line-height:1.55">${_liEsc(one).replaceAll('\n', '<br>')}</p>`)
      .join('');
  const strip = more.map(
    (one) =>
      `<td valign="top" width="33%" style="padding:0 6px 0 0">${picture(one.src, text(area.name))}${one.credit && `<p style="${small}">${_liEsc(one.credit)}</p>`}</td>`,
  );
  return [
    `<div style="max-width:640px;color:${pal.text}">`,
    photo && picture(photo, text(area.name)),
    credit && `<p style="${small}">${_liEsc(credit)}</p>`,
    `<h2 style="margin:14px 0 8px;font-size:20px">${_liEsc(area.name)}</h2>`,
    ...parts.map(([label, words]) => `<h3 style="margin:12px 0 4px;font-size:14px">${_liEsc(label)}</h3>${paragraphs(words)}`),
    strip.length > 0 && `<table width="100%" cellspacing="0" cellpadding="0"><tr>${strip.join('')}</tr></table>`,
    '</div>',
  ]
    .filter(Boolean)
    .join('');
}
