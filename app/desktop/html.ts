const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** A text as it stands in a page. */
export function html(text: string): string {
  return text.replace(/[&<>"]/g, (mark) => marks[mark] as string);
}
