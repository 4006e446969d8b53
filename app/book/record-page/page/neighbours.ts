import type { ToCome } from '#core/page/to-come.ts';

/** What the record page calls of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** Open the page of a person or an account, where a feature has a page of its own for them. */
  openContact(id: string): unknown;
  openCompany(id: string): unknown;
  /** Makes a view of the record that a teammate or a partner shares. */
  _edCreateRoom(type: string, id: string, name: string): unknown;
  /** Whether a record is shown to be read only. */
  _coRO(context: object): boolean;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
