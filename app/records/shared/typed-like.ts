/** What a text typed over a plain value stands for: a number stays a number, yes and no stay so. */
export function typedLike(stored: unknown, text: string): string | number | boolean {
  if (typeof stored === 'number' && text.trim() && Number.isFinite(Number(text))) return Number(text);
  if (typeof stored === 'boolean' && /^(true|false)$/.test(text)) return text === 'true';
  return text;
}
