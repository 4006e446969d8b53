import { editHtml } from '#core/server/edit-html.ts';
import { holdsTags } from '#mail/mailbox/shared/signature.ts';
import { _zvCapImgAttrs, usualCap } from './pictures.ts';

/** Every mail program shows so much without scrolling. */
const columnWidth = 600;

/** What stands in these is no running text. */
const asWritten = new Set(['head', 'title', 'style', 'script', 'pre', 'textarea', 'svg']);
/** These hold elements alone: a line break in them only lays out the source. */
const holdsNoText = new Set(['html', 'ul', 'ol', 'dl', 'select']);

function withBreaks(written: string, within: readonly string[], isDocument: boolean): string | undefined {
  const parent = within.at(-1);
  if (within.some((tag) => asWritten.has(tag)) || (parent ? holdsNoText.has(parent) : isDocument)) return undefined;
  if (within.includes('table') && !written.trim()) return undefined;
  return written.replace(/(?:\r?\n){2,}/g, '<br><br>').replace(/\r?\n/g, '<br>');
}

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
  const edited = editHtml(await _zvCapImgAttrs(body, usualCap, columnWidth), {
    attributes: (tag, given) => (tag === 'p' && !('style' in given) ? { style: 'margin:0 0 8px 0;padding:0;', ...given } : undefined),
    text: (written, within) => withBreaks(written, within, isDocument),
  });
  return isDocument ? edited : asDocument(edited);
}

/** What a document shows, to stand within another. */
export function innerBody(html: string): string {
  const start = /<body\b[^>]*>/i.exec(html);
  const inner = start ? html.slice(start.index + start[0].length).replace(/<\/(?:body|html)\s*>/gi, '') : html;
  return inner.trim();
}
