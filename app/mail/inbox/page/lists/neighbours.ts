import { Call } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';

/** What the lists and bars call of features that may be absent: the control is left out then. */
export interface Neighbours {
  _inboxOpenMsg(id: string): unknown;
  _inboxOpenThread(hash: string): unknown;
  _inboxWorkColFill(key: string): unknown;
  _inboxToggleSec(key: string): unknown;
  _inboxSecOpen: Record<string, boolean>;
  _inboxSummarize(id: string): unknown;
  _inboxLoadTasks(key: string): unknown;
  _inboxEnroll(hash: string, event: MouseEvent): unknown;
  _inboxComposeNew(): unknown;
  _inboxBarCompose(hash: string, mode: string, ai?: boolean): unknown;
  _inboxOpenDraft(id: string): unknown;
  _zvInviteNew(given?: { subject: string; guests: string[] }): unknown;
  _evtListToggle(event: Event): unknown;
  _inboxQaTable(hash: string): unknown;
  /** Draws the Files view into `inboxFiles`. */
  _inboxLoadFiles(): unknown;
  _zvInbAToFileReload(): unknown;
  _heroLogoSignal(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

/** The call of a neighbour from a button; nothing while it is absent. */
export function callNeighbour(name: keyof Neighbours, argument: '' | 'event' = ''): Call | undefined {
  return neighbours[name] ? new Call(`${name}(${argument})`) : undefined;
}
