import { wrap } from './handlers.ts';
import type { CardContext } from './sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Shareable } from './offer-to-share.ts';

export interface RecordPage {
  type: string;
  id: string;
  record: AnyRecord;
  /** `room` for a page that is shown inside a zone. */
  scope?: string;
  mountEl?: HTMLElement;
}
export interface StagedPerson {
  entityId?: string;
}

/** What features put on the page that the ground calls where it stands. The ground knows no feature, so each may be missing. */
export interface Neighbours {
  /** Shares an item into the views of its account; with `auto` only where a standing rule says so. */
  _maybeShare(item: Shareable & { auto: true }): unknown;
  goPanel(key: string): unknown;
  /** Adds a line to the log of the run that shows. */
  appendLog(text: string, level?: string): void;
  /** Set while a script run is in progress; the footer is the run's own then. */
  isRunning: boolean;
  /** The definition of a record type that users made. */
  _edtDef(type: string): { icon?: string } | undefined;

  _entityDetailState: RecordPage | null;
  _entityDetailRefresh(): unknown;
  /** The sections that have nothing to show on the open record. */
  _edEmptyCards: Record<string, boolean>;
  /** Writes the title, count and buttons of a card anew. */
  _edCardHead(card: Element, context: CardContext): void;

  _ccmState: { entityId: string } | null;
  _ccmDone: string[];
  _ccmConfirm(): Promise<unknown>;
  _ccmReject(): Promise<unknown>;
  _ccmNavigateToRecord(type: string, id: string, record?: Record<string, unknown>): unknown;
  _aiaStaged: StagedPerson[];
  _aiaAddStaged(index: number, button: HTMLButtonElement): unknown;
  _ddRecStaged: StagedPerson[];
  _ddRecAdd(index: number, button: HTMLButtonElement): unknown;

  _shareGreen: boolean;
  _shareLatest: string;
  _loadShareInbox(): Promise<unknown>;
  refreshShareStatus(): unknown;
}
export const neighbours: Partial<Neighbours> = window as unknown as Partial<Neighbours>;

type Functions = { [Key in keyof Neighbours as Neighbours[Key] extends (...args: never[]) => unknown ? Key : never]: Neighbours[Key] };

/** `wrap` for a function that the ground can't name. */
export const wrapNeighbour: <Key extends keyof Functions>(
  name: Key,
  by: string,
  around: (before: Functions[Key]) => Functions[Key],
) => void = wrap as never;
