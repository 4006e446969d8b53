import { smallInPlace } from '#core/shared/searched.ts';
import { _imapStripHtml } from '../mime/strip-html.ts';

const longestFlat = 4000;

/** What a message file of the app's own says, without the history it carries: the file may be quoted in turn. */
export function _emlBestBody(raw: string): { body: string; html: boolean } {
  const html = withoutHistory(ownPart(raw, 'text/html'));
  if (html) return { body: html, html: true };
  const text = ownPart(raw, 'text/plain');
  return {
    body:
      text ||
      _imapStripHtml(raw, 2 * longestFlat)
        .trim()
        .slice(0, longestFlat),
    html: false,
  };
}

/** One part of a file that the app wrote, which encodes none; empty when there is no such part. */
function ownPart(raw: string, type: string): string {
  const start = raw.search(new RegExp(`Content-Type: *${type}`, 'i'));
  const [, headers = '', rest = ''] = (start >= 0 && /^(.*?)\r?\n\r?\n(.*)$/s.exec(raw.slice(start))) || [];
  if (!rest || /base64|quoted-printable/i.test(headers)) return '';
  const end = rest.search(/^--/m);
  return (end < 0 ? rest : rest.slice(0, end)).trim();
}

function withoutHistory(html: string): string {
  return [/conversation history/i, /people on this email/i].reduce((kept, heading) => {
    const at = kept.search(heading);
    const block = at < 0 ? -1 : smallInPlace(kept).lastIndexOf('<div', at);
    return at < 0 ? kept : kept.slice(0, block < 0 ? at : block).trim();
  }, html);
}
