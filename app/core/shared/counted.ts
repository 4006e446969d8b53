/** A number as the app writes it: "2,000". */
export const grouped = (count: number): string => count.toLocaleString('en-US');

/** A number with its word: "1 record", "2,000 records". */
export function counted(count: number, one: string, many = `${one}s`): string {
  return `${grouped(count)} ${count === 1 ? one : many}`;
}
