import sanitizeHtml from 'sanitize-html';

const marks: { readonly [entity: string]: string } = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"' };

/** The words of a piece of HTML, on the lines that it shows them on. */
export function plainText(html: unknown): string {
  const lines = String(html ?? '').replace(/<br\s*\/?>|<\/(?:p|div|li|h\d|tr)>/gi, '\n');
  const words = sanitizeHtml(lines, { allowedTags: [], allowedAttributes: {} }).replace(
    /&(?:amp|lt|gt|quot);/g,
    (entity) => marks[entity] ?? entity,
  );
  return words
    .replaceAll('\u00A0', ' ')
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
