import type { ViewState } from './view.ts';

/** One line of the done card. `ok` is null for what was not needed, or is still running. */
export interface Part {
  ok?: boolean | null;
  text: string;
}

/** Where a walkthrough stands; each adds fields of its own. */
export interface WalkState extends ViewState {
  view: 'wiz';
  /** The walkthrough's key. */
  wiz: string;
  /** Counted from 1. */
  step: number;
  said: string;
  error: string;
  busy?: boolean;
  busyText?: string;
  parts?: Part[];
}
