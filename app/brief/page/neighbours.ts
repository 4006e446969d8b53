/** What the brief's card and page call of what writes briefs. Each may be absent: the step is left out then. */
interface Neighbours {
  /** The morning brief that was drawn last; `summary` counts it by section. */
  _briefData: { summary?: { [section: string]: number } };
  _briefRefresh(recordId: string, rebuild: boolean): unknown;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
