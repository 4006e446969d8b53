const MEM_CHUNK_CHARS = 1200;
const MEM_CHUNK_OVERLAP = 150;

/** Where a window is best cut: after a paragraph, else after a sentence, else between words. */
function cutOf(window: string): number {
  const paragraph = window.lastIndexOf('\n\n');
  if (paragraph > window.length / 2) return paragraph + 2;
  const sentence = Math.max(...['. ', '? ', '! '].map((end) => window.lastIndexOf(end)));
  if (sentence > window.length / 2) return sentence + 2;
  const space = window.lastIndexOf(' ');
  return space > window.length * 0.6 ? space + 1 : window.length;
}

/** A text in passages that overlap, so that no thought is lost at a cut. */
export function chunkText(given: string, chunkChars = 0, overlap = 0): string[] {
  const text = given
    .replaceAll('\r', '')
    .replace(/[ \t]+/g, ' ')
    .trim();
  const length = Math.max(200, chunkChars || MEM_CHUNK_CHARS);
  const shared = Math.min(Math.max(0, overlap || MEM_CHUNK_OVERLAP), length - 50);
  const passages: string[] = [];
  for (let start = 0, end = 0; end < text.length; start = Math.max(start + 1, end - shared)) {
    end = start + length >= text.length ? text.length : start + cutOf(text.slice(start, start + length));
    // A cut may fall within an emoji, and some servers refuse a half of one.
    passages.push(
      text
        .slice(start, end)
        .replace(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/g, '')
        .toWellFormed()
        .trim(),
    );
  }
  return passages.filter(Boolean);
}

/** Ids, stamps, addresses of pictures and the like, which say nothing of what a record is about. Each passage is tagged with its date. */
const isBookkeeping = (key: string): boolean =>
  /^_|^id$|[a-z](Ids?|At|Install)$|^(createdBy|source|date|entityType|heldVia|meeting(Start|End))$|^ics[A-Z]/.test(key) ||
  /logo|photo|avatar|image|thumb|token|hash|html|layout/i.test(key);

function wordsOf(item: unknown): string {
  if (typeof item === 'string') return item.trim();
  const { text, name, label, title } = Object(item) as Record<string, unknown>;
  const words = text || name || label || title;
  return typeof words === 'string' ? words.trim() : '';
}

/** A record's words, a labelled line for each field that holds some. */
export function fieldsText(record: object): string {
  const fields = Object.entries(record).filter(([key]) => !isBookkeeping(key));
  return fields
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .flatMap(([key, value]) => {
      const words = Array.isArray(value)
        ? value.map(wordsOf).filter(Boolean).join('; ')
        : typeof value === 'string' && value.length > 2 && value.trim();
      return words ? `${key.replace(/([a-z])([A-Z])/g, '$1 $2').replaceAll('_', ' ')}: ${words}` : [];
    })
    .join('\n');
}
