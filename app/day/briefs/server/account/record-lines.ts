import { labelOf } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';

const mostFields = 40;
const longest = 240;
/** Ids, stamps, pictures and what the app keeps for itself tell a reader nothing. */
const _BRIEF_SKIP_KEY =
  /^_|^(?:id|cardId|name|type|faq|comps)$|(?:Id|Ids|Ref|Token|Hash|At|Logo|logo|photo|photoUrl|thumb)$|^(?:created|updated)By|InstallId$/;
export const squeeze: (text: string) => string = (text): string => text.replace(/\s+/g, ' ').trim().slice(0, longest);

function shown(value: unknown): string {
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  if (typeof value === 'string') return value.startsWith('data:') || value.length > 2000 ? '' : squeeze(value);
  const isPlain = Array.isArray(value) && value.length <= 12 && value.every((one) => typeof one === 'string' || typeof one === 'number');
  return isPlain ? squeeze((value as unknown[]).join(', ')) : '';
}

/** A record's own fields, a line each under a heading; none when it has none to tell. */
export function _dealRecordLines(record: unknown, title = 'THE RECORD'): string[] {
  if (!record || typeof record !== 'object') return [];
  const lines = Object.entries(record).flatMap(([key, value]) => {
    const said = _BRIEF_SKIP_KEY.test(key) ? '' : shown(value);
    return said ? [`  ${labelOf(key)}: ${said}`] : [];
  });
  const name = firstText(record, 'name', 'address', 'companyName');
  return lines.length ? [`${title}:${name && ` ${name}`}`, ...lines.slice(0, mostFields)] : [];
}
