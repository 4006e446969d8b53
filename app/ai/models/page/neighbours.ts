import type { ToCome } from '#core/page/to-come.ts';
import type { SavedPrompt } from '../shared/prompt-library.ts';

/** What the cards of the AI call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** The roles and the prompts that the installed packs bring. */
  _packRoles: string[];
  _packSkills: (SavedPrompt & { key: string })[];
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
