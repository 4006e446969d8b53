/** One line of the done card. `ok` is null for what was not needed, or is still running. */
export interface Part {
  ok?: boolean | null;
  text: string;
}

/** Where a walkthrough stands; each adds fields of its own. */
export interface WalkState {
  view: 'wiz';
  /** The walkthrough's key. */
  wiz: string;
  /** Counted from 1. */
  step: number;
  /** What the user asked for, in their words. */
  said: string;
  error: string;
  busy?: boolean;
  busyText?: string;
  parts?: Part[];
}
