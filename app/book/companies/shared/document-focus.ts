const streetWords =
  'street st avenue ave road rd boulevard blvd drive dr lane ln way court ct place pl parkway pkwy highway hwy suite ste floor fl';
const labels = 'website|web|url|address|headquarters|hq|phone|tel|telephone|fax|email|e-mail|contact|located at|office';

const facts: readonly RegExp[] = [
  /https?:\/\/|www\./i,
  /\b[a-z\d-]+\.(com|net|org|io|co|us|ca|uk|de|au|biz|info)\b/i,
  /@[a-z\d.-]+\.[a-z]{2,}/i,
  /(?<!\d)\+?(\d{1,2}[ .-]?)?(\(\d{3}\)|\d{3})[ .-]?\d{3}[ .-]?\d{4}(?!\d)/,
  new RegExp(`\\b\\d{2,6}\\s+([a-z\\d.'-]+\\s+){1,5}(${streetWords.replaceAll(' ', '|')})\\b`, 'i'),
  /\b[a-z]{2}\s+\d{5}(-\d{4})?\b/i,
  new RegExp(`^(${labels})\\s*[:–-]`, 'i'),
];
const longestLine = 240;

function factLines(text: string, budget: number): string[] {
  const taken = new Map<string, string>();
  let used = 0;
  for (const written of text.split('\n')) {
    const line = written.trim();
    if (line.length > longestLine || taken.has(line.toLowerCase()) || !facts.some((fact) => fact.test(line))) continue;
    taken.set(line.toLowerCase(), line);
    used += line.length + 1;
    if (used > budget) break;
  }
  return [...taken.values()];
}

/**
 * What a model reads of a long document when it looks for an account's facts. These stand in footers, letterheads and contact
 * pages, so it gets the beginning, the end, and every line between that names a website, an address, a phone or an e-mail.
 * Whatever checks the model's answer must read this same text.
 */
export function _enrichFocus(raw: string | null | undefined, cap?: number): string {
  const [text, most] = [(raw ?? '').replaceAll('\r', ''), cap || 12_000];
  if (text.length <= most) return text;
  const lines = factLines(text, Math.floor(most * 0.25));
  const heading =
    '=== LINES FROM THE WHOLE DOCUMENT THAT NAME A WEBSITE, ADDRESS, PHONE OR EMAIL (footers, letterheads, contact pages) ===';
  const block = lines.length ? `\n\n${heading}\n${lines.join('\n')}` : '';
  const end = Math.min(2500, Math.floor(most * 0.2));
  const beginning = Math.max(1000, most - end - block.length - 80);
  return `${text.slice(0, beginning)}\n\n=== END OF THE DOCUMENT (its last ${end} characters) ===\n${text.slice(text.length - end)}${block}`;
}
