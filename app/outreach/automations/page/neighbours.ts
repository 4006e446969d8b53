import type { ToCome } from '#core/page/to-come.ts';

/** What the automations call of features that may be absent: the step is left out then. */
interface Neighbours {
  /** Shows the zones' own inputs in the builder, for a trigger of this type. */
  _zvZaShow(triggerType: string): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
