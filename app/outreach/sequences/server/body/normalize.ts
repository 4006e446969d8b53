import { editHtml } from '#core/server/edit-html.ts';
import { holdsTags, withLineEnds } from '#mail/mailbox/shared/signature.ts';
import { _zvCapImgAttrs, usualCap } from './pictures.ts';

/** Every mail program shows so much without scrolling. */
const columnWidth = 600;

const asDocument = (body: string): string => `<!DOCTYPE html>
<html xmlns:v="urn:schemas-microsoft-com:vml" xmlns:o="urn:schemas-microsoft-com:office:office">
<head>
<meta charset="UTF-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<!--[if mso]><xml><o:OfficeDocumentSettings><o:AllowPNG/></o:OfficeDocumentSettings></xml><![endif]-->
</head>
<body style="margin:0;padding:14px 18px;font-family:Calibri,Arial,sans-serif;font-size:14px;color:#222;line-height:1.3">
${body}
</body>
</html>`;

/** HTML as a whole document that mail programs draw alike; plain text stays as it is. */
export async function normalizeBodyForEmail(body: string): Promise<string> {
  if (!holdsTags(body)) return body;
  const isDocument = /^\s*<(?:!doctype|html[\s>])/i.test(body);
  const edited = editHtml(await _zvCapImgAttrs(isDocument ? body : withLineEnds(body), usualCap, columnWidth), {
    attributes: (tag, given) => (tag === 'p' && !('style' in given) ? { style: 'margin:0 0 8px 0;padding:0;', ...given } : undefined),
  });
  return isDocument ? edited : asDocument(edited);
}

/** What a document shows, to stand within another. */
export function innerBody(html: string): string {
  const start = /<body\b[^>]*>/i.exec(html);
  const inner = start ? html.slice(start.index + start[0].length).replace(/<\/(?:body|html)\s*>/gi, '') : html;
  return inner.trim();
}
