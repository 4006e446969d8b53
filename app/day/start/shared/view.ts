/** What stands on the start page's stage; each view adds fields of its own. */
export interface ViewState {
  view: string;
  /** What the user asked for, in their words. */
  said?: string;
  /** Of a walkthrough: its key. */
  wiz?: string;
}

export interface RecordRef {
  type: string;
  id: string;
}
