/** What suggestions call of other features. Each may be absent: what leads there is not suggested then. */
interface Neighbours {
  /** Reads a text for facts about a record, and lets the user tick what to keep. */
  _zvEnrichScan(text: string, recordId: string, source: string): unknown;
  _aiaResolvePrompt(prompt: string, facts: { company?: string; contact?: string; url?: string; industry?: string }): string;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
