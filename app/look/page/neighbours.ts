/** What this feature calls of others, where it is there. */
interface Neighbours {
  _inboxFitHeight(): unknown;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
