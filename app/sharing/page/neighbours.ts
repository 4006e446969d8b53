/** What the shares of a record call of other features; it is left out where it is missing. */
interface Neighbours {
  openShareAccountModal(): unknown;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
