/** What the imports call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** For each built-in type the fields that users added, as the Field Manager holds them. */
  _fmFields: { [type: string]: string[] };
  _globalCustomColumns: string[];
  _ceOpenLinkedRecord(type: string, id: string, email?: string): unknown;
  _emlRevealImported(id: string, hint?: string): unknown;
  _inboxOpenMsg(id: string): unknown;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
