import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { searched } from '#core/shared/searched.ts';
import type { SlimFile } from '#mail/mailbox/shared/message.ts';
import type { SearchHit } from '../shared/search-all.ts';

/** The tables whose text can be searched, with the only fields that are read of each. */
export const searchedFields = {
  note: ['title', 'subject', 'text', 'content', 'body'],
  email: ['subject', 'from', 'to', 'body', 'snippet', 'attMeta'],
  email_send: ['subject', 'contactEmail', 'to', 'from', 'bodyText', 'body', 'text', 'attMeta'],
  activity: ['title', 'subject', 'activityType', 'notes', 'description', 'text'],
  document: ['name', 'title', 'filename', 'text', 'summary', 'extractedText'],
} as const;
export const _FTS_SOURCES = Object.keys(searchedFields) as (keyof typeof searchedFields & TableName)[];

export interface SearchText {
  title: string;
  body: string;
}
type Fields = { [field: string]: unknown } | null | undefined;

/** The names of a mail's files, by which people look for it; pictures in its text have none that anybody knows. */
function fileNames(attMeta: unknown): string[] {
  const files = (typeof attMeta === 'string' ? JSON.parse(attMeta) : (attMeta ?? [])) as SlimFile[];
  return files.flatMap(({ name, inline, removed }) => (inline || removed ? [] : name));
}

export function _ftsDocFor(table: string, record: Fields): SearchText {
  const first = (...fields: string[]): string => {
    const found = fields.map((field) => record?.[field]).find(Boolean) ?? '';
    return typeof found === 'object' ? JSON.stringify(found) : String(found);
  };
  switch (table) {
    case 'note':
      return { title: first('title', 'subject') || 'Note', body: first('text', 'content', 'body') };
    case 'email':
      return {
        title: first('subject') || '(no subject)',
        body: [first('from'), first('to'), first('body', 'snippet'), ...fileNames(record?.['attMeta'])].join(' '),
      };
    case 'email_send':
      return {
        title: first('subject') || '(no subject)',
        body: [
          first('contactEmail'),
          first('to'),
          first('from'),
          first('bodyText', 'body', 'text'),
          ...fileNames(record?.['attMeta']),
        ].join(' '),
      };
    case 'activity':
      return { title: first('title', 'subject', 'activityType') || 'Activity', body: first('notes', 'description', 'text') };
    case 'document':
      return { title: first('name', 'title', 'filename') || 'Document', body: first('text', 'summary', 'extractedText') };
    default:
      return { title: '', body: '' };
  }
}

export function _ftsResultRow(table: string, record: AnyRecord, title: string, snippet: string): SearchHit {
  const text = (...fields: string[]): string => String(fields.map((field) => record[field]).find(Boolean) ?? '');
  return {
    type: table,
    id: record.id,
    title: title.slice(0, 140),
    snippet: snippet.replace(/\s+/g, ' ').slice(0, 180),
    entityType: text('entityType') || (record['companyId'] ? 'company' : record['contactId'] ? 'contact' : ''),
    entityId: text('entityId', 'companyId', 'contactId'),
    date: text('date', 'createdAt', 'updatedAt'),
  };
}

/** The number and the times of a cue, in a transcript that came as a file; the excerpt may begin within them. */
const cue = /(?:^|\s)(?:(?:\d+\s+)?(?:\d+:)?\d\d:\d\d[.,]\d{3}\s+)?-->\s+\S+|^(?:\d+:)?\d\d:\d\d[.,]\d{3}(?=\s)/g;

/** The part of a text around the first of the words, without the marks of an HTML mail or around the names of slides and sheets. */
export function excerpt(body: string, words: string[]): string {
  const placesIn = (text: string, as: (word: string) => string): number[] =>
    words.map((word) => text.indexOf(as(word))).filter((at) => at >= 0);
  const asTyped = placesIn(body.toLowerCase(), (word) => word.toLowerCase());
  // Accents may have been left out.
  const found = asTyped.length ? asTyped : placesIn(searched(body).normalize(), (word) => searched(word).normalize());
  const first = Math.min(...found, body.length);
  const cut = Math.max(0, first - 60);
  // It begins with a whole word.
  const start = cut && cut + (/^\S*\s/.exec(body.slice(cut - 1, first))?.[0].length ?? 1) - 1;
  const near = body.slice(found.length ? start : 0).slice(0, 2000);
  return near
    .replace(cue, ' ')
    .replace(/^[^<>]*>|<[^>]*>?/g, ' ')
    .replace(/&nbsp;/g, ' ')
    .replace(/^--- | ---$/gm, '')
    .trim();
}
