import type { Note } from '#book/notes/shared/note.ts';
import type { Entry, PromptFacts } from '../../shared/analyses.ts';

/** The card as it was drawn last. */
export interface CardData extends Required<PromptFacts> {
  entityType: string;
  entityId: string;
  prompts: Entry[];
  /** By the key of their analysis, the newest first. */
  runsByKey: { [key: string]: Note[] };
  /** The place of the analysis that shows. */
  sel: number;
}

interface Shared {
  _aiaData: CardData | null;
  /** The analysis that was chosen last, and the record it was chosen on: it shows again when the card is redrawn. */
  _aiaSelKey: string;
  _aiaSelEnt: string;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Shared {}
}
Object.assign(window, { _aiaData: null, _aiaSelKey: '', _aiaSelEnt: '' } satisfies Shared);
