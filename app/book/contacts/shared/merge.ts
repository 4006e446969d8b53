import { route, type Route } from '#core/shared/route.ts';

export interface ContactMerge {
  fromId: string;
  intoId: string;
  /** Only counts. */
  dry?: boolean;
}
export interface ContactMerged {
  ok: true;
  /** Records that pointed at the merged contact, in all and by table. */
  movedRefs: number;
  byTable: { [table: string]: number };
  intoName: string;
}
export const contactMerge: Route<ContactMerge, ContactMerged> = route('POST', '/api/contact/merge');
