/** A moment in milliseconds, such as "Dec 27, 4:05 AM"; empty for none. */
export function timeOf(at: number): string {
  const time = new Date(at);
  if (!at || Number.isNaN(time.getTime())) return '';
  return time.toLocaleString([], { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });
}
