import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import type { Mention } from '#book/notes/shared/note.ts';
import { firstText } from '#book/records/shared/first-text.ts';

const shown =
  'name title firstName lastName email company companyName role status stage value amount phone website url description lighthouseSummary'.split(
    ' ',
  );
const most = { text: 6000, field: 500 };

function _formatMentionRecord({ type, label }: Partial<Mention>, record: AnyRecord): string {
  if (type === 'document') {
    const [name, text] = [firstText(record, 'filename'), firstText(record, 'extractedText')];
    const content = text.length > most.text ? `${text.slice(0, most.text)} …[truncated]` : text || '(no extracted text)';
    return `@${label || name || 'document'}  [document: ${name}${phrase(', ', record['mimeType'])}]\nContent: ${content}`;
  }
  const fields = shown.flatMap((field) => phrase(`  ${field}: `, firstText(record, field).slice(0, most.field)) || []);
  return [`@${label || firstText(record, 'name', 'title', 'id')}  [${type}]`, ...fields].join('\n');
}

export function resolveMentionContext({ store }: App, mentions: readonly Partial<Mention>[] | undefined): string {
  const blocks = new Map<string, string>();
  for (const mention of Array.isArray(mentions) ? mentions : []) {
    const [type, id] = [firstText(Object(mention), 'type'), firstText(Object(mention), 'id')];
    try {
      const record = id && isTableName(type) && !blocks.has(`${type}:${id}`) ? store.get(type, id) : null;
      if (record) blocks.set(`${type}:${id}`, _formatMentionRecord(mention, record));
    } catch {
      // A record that can't be read is left out, as is one that is gone.
    }
  }
  const head = '\n=== REFERENCED RECORDS (@mentions) ===\nThe user tagged these records; their data is included below.\n\n';
  return phrase(head, [...blocks.values()].join('\n\n'), '\n');
}
