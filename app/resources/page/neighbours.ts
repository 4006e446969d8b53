/** What the documents card calls of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** Draws a document into a pane of the host, shows that pane, and hides it when the reader is done. */
  _zvDocOpenViewer(docId: string, name: string, mime: string, host: HTMLElement): unknown;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
