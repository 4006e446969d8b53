const promise = /follow ?-?up|circle back|check ?back|check in|touch base|reconnect|reach back|next steps?|let'?s connect|reach out/;
const days: { [unit: string]: number } = { day: 1, week: 7, month: 30 };

/** In how many days a note promises to follow up; null when it promises nothing with a time. */
export function _parseFollowupOffsetDays(text: string): number | null {
  const said = text.toLowerCase().replaceAll('’', "'");
  if (!promise.test(said)) return null;
  const after = /in (?:an? )?(?:(\d+) )?(day|week|month)s?\b/.exec(said);
  if (after) return Number(after[1] ?? 1) * (days[after[2] ?? ''] ?? 1);
  if (said.includes('next week')) return 7;
  if (said.includes('next month')) return 30;
  if (/couple (?:of )?weeks/.test(said)) return 14;
  return said.includes('tomorrow') ? 1 : null;
}
