/** An address as people type it, with what a browser needs in front: without that it leads nowhere. */
export function wholeAddress(typed: string): string {
  const text = typed.trim();
  if (/^[^\s@/:]+@[^\s@/:]+\.[^\s@/:]+$/.test(text)) return `mailto:${text}`;
  return /^[^\s@/:]+\.[^\s@/:.]{2,}(?:[:/?#]|$)/.test(text) ? `https://${text}` : text;
}
