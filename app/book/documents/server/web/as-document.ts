import { localDayOf } from '#book/records/shared/calendar-day.ts';
import type { Page } from './web-reader.ts';

export type Head = Pick<Page, 'url' | 'title'>;

/** Pages that were read as the text of one document. */
export function compose(head: Head, pages: readonly Page[], when: string): string {
  const read = `Read: ${localDayOf(when)}`;
  if (pages.length === 1) return `# ${head.title}\n\nSource: ${head.url}\n${read}\n\n${pages[0]!.text}\n`;
  const others = `${pages.length - 1} page${pages.length > 2 ? 's' : ''}`;
  const parts = pages.map(({ title, url, text }) => `\n\n## ${title}\n\nSource: ${url}\n\n${text.replace(/^# .*\n*/, '')}\n`);
  return `# ${head.title}\n\nSource: ${head.url} and ${others} it links to\n${read}\n${parts.join('')}`;
}

export function fileName({ title, url }: Head): string {
  const named = title
    .slice(0, 90)
    .replace(/[/\\:*?"<>|#%{}^~`[\]\s]+/g, ' ')
    .replace(/^[. ]+|[. ]+$/g, '');
  const address = URL.parse(url);
  const placed =
    address &&
    `${address.host}${address.pathname}`
      .replace(/[^\p{L}\p{N}.]+/gu, ' ')
      .trim()
      .slice(0, 90);
  return `${named || placed || 'Web page'}.md`;
}
