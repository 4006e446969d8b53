/** A number as the app writes it: "2,000". */
export const grouped = (count: number): string => count.toLocaleString('en-US');

const short = new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 1 });

/** A large number in short: "12.5K", "2M". */
export const shortCount = (count: number): string => short.format(count);

/** A number with its word: "1 record", "2,000 records". */
export function counted(count: number, one: string, many = `${one}s`): string {
  return `${grouped(count)} ${count === 1 ? one : many}`;
}
