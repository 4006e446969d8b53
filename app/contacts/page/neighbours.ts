import type { Html } from '#core/page/html.ts';

/** What the cards of people call of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  /** The composer for a mail to several people, or their enrolment in a sequence. */
  _openEntityEngageModal(mode: 'email' | 'enroll', to: string[], roomId?: string): unknown;
  /** Searches LinkedIn in a window of its own. */
  _zvLinkedInFind(name: string, org: string, kind: 'person' | 'company'): unknown;
  /** From a contact's page to the one of its company. */
  drillBack(): unknown;
  _ccStatusBadge(status: unknown): Html | '';
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
