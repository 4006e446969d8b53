import type { ToCome } from '#core/page/to-come.ts';
import type { Followup } from '../shared/template.ts';

/** What the templates call of features that may be absent: what leads there is left out then. */
interface Neighbours {
  /** The record page from whose card of emails the editor was opened. */
  _evEmailEditFrom: { type: string; id: string } | null;
  _evWordsOf(type: string): { kind?: string } | undefined;
  /** Says under the subject that the event's invite goes with the mail. */
  _wkInvNote(template: Followup | null): void;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
