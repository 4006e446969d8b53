import type { ToCome } from '#core/page/to-come.ts';

/** What the cards of people call of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  /** The composer for a mail to several people, or their enrolment in a sequence. */
  _openEntityEngageModal(mode: 'email' | 'enroll', to: string[], roomId?: string): unknown;
  /** From a contact's page to the one of its company. */
  drillBack(): unknown;
  /** Closes what the duplicates flow shows beside its own dialog. */
  _roomCloseMini(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
