import type { ToCome } from '#core/page/to-come.ts';

/** What help calls of features that may be absent: the step is left out then. */
interface Neighbours {
  /** Whether this is a fresh install, whose setup is still to come; and the setup, once the screen is free. */
  _zvSetupShouldShow(): boolean;
  _zvSetupWhenFree(tries: number): unknown;
  _renderSystemMessage(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
