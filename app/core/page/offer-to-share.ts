import { on } from './handlers.ts';

/** Something new on an account, which its shared views may have a standing rule for. */
export interface Shareable {
  /** The record that the views are rooted on. */
  accountId: string;
  /** Its type: a partner firm is no company. */
  rootType: string;
  /** What the rules are held by: `notes`, `contacts`, `activities`, `documents`. */
  kind: string;
  entityType: string;
  record: object;
  label: string;
}

/** Shares what was just added, in silence, where the user has a standing rule for it. */
export function offerToShare(item: Shareable): void {
  on._maybeShare?.({ ...item, label: item.label.slice(0, 100), auto: true });
}
