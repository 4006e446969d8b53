import type { AnyRecord } from '#core/shared/records.ts';

/** What notes call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** The account workspace over the page, and its part that shows. */
  _ddState: { section?: string; entityType?: string; companyId?: string } | null;
  _ddLoadSection(section: string): unknown;
  /** The records behind the older pages' note boxes. */
  _currentOppDetail: { id?: string } | null;
  currentCompany: { companyId?: string } | null;
  currentContactDetail: { contactId?: string } | null;
  _customEntityCurrentType: string;
  _customEntityCurrentRecord: AnyRecord | null;
  loadOppNotes(): unknown;
  /** The account's people, by their address. */
  _entityContactObjs: { [email: string]: { id: string; name?: string; firstName?: string } };
  /** Looks for people in a text who are not on the account yet, and offers to add them. */
  _autoExtractContactsFromNote(text: string, companyId: string, domain: string, options: { notify: boolean; entityType: string }): unknown;
  /** Saves a note of a shared view. */
  _roomAddNoteInline(roomId: string): unknown;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
