import type { AnyRecord } from '#core/shared/records.ts';
import type { TypeDefinition } from '#records/shared/type-definition.ts';
import type { Stop } from './history.ts';

/** What the menus, the history, the palette and the command bar call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** The definition of a record type that users made. */
  _edtDef(type: string): TypeDefinition | undefined;
  _etNewRecord(type: string): unknown;
  _etDeleteOpen(): unknown;
  /** The record whose page was opened last. */
  _entityDetailState: { type?: string; mountEl?: unknown } | null;
  _openEntityPage(type: string, id: string, record?: object): unknown;
  _navOpenEntity(stop: Stop): unknown;
  openCompanyById(id: string): unknown;
  openEntity(type: string, record: object): unknown;
  _customEntityOpenDetail(record: AnyRecord): unknown;
  _updateClearFiltersBtn(type: string): unknown;
  _companyColFilters: object;
  _oppColFilters: object;
  _pendingNavFilters: object | null;
  currentContact: object | null;
  currentCompanyContacts: AnyRecord[];
  _inboxOpenMsg(id: string): unknown;
  loadInboxPage(): unknown;
  _captureOpen(): unknown;
  _zvNoteOpen(): unknown;
  _dashInputChanged(): unknown;
  _dashSend(): unknown;
  _zvChatOpen(): unknown;
  _dashClearChat(): unknown;
  _chatUnreadRoomCount(): number;
  _cfgSub(tab: string, sub: string): unknown;
  switchConfigTab(tab: string): unknown;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;
