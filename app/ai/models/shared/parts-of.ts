const windowSize = 60_000;

/** Parts of a size that an AI can read at once, cut between lines where there are any. */
export function partsOf(text: string): string[] {
  const parts: string[] = [];
  for (let from = 0; from < text.length;) {
    const line = text.lastIndexOf('\n', from + windowSize);
    const to = from + windowSize >= text.length ? text.length : line > from ? line + 1 : from + windowSize;
    parts.push(text.slice(from, to));
    from = to;
  }
  return parts;
}
