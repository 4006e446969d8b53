import type { ToCome } from '#core/page/to-come.ts';

/** What the calendar calls of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** Shares what was added where the user has a standing rule for it. */
  _maybeShare(shared: { accountId: string; kind: string; entityType: string; record: object; label: string; auto: true }): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
