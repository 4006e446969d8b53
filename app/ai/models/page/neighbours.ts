import type { ToCome } from '#core/page/to-come.ts';
import type { Config } from '#core/shared/config.ts';

/** What the cards of the AI call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** The settings form's copy of the configuration, and what makes the form follow a new mode. */
  _cfgCache: Config;
  _aiModeChanged(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
