// What the app asks of the web form service. Each operation is a path after the service's address.

/** What a form on a web page sent. */
export interface SentForm {
  id: string;
  name: string;
  email: string;
  phone: string;
  business: string;
  message: string;
  /** The page that it was sent from, and the address that the visitor came from. */
  p: string;
  r: string;
  /** In milliseconds. */
  at: number;
  /** Another computer of the user's took it first, and has done what follows a new lead. */
  isTaken?: boolean;
}

/** The looks at the user's own site, as its snippet reports them. */
export interface SiteVisits {
  today: number;
  /** In the last 7 and 30 days. */
  d7: number;
  d30: number;
  byDay: { d: string; n: number }[];
  /** The most first. */
  topPages: { k: string; n: number }[];
  topRefs: { k: string; n: number }[];
}

/** By operation: what is sent, and what is answered beside `ok`. */
export interface LeadOperations {
  /**
   * Makes a key count, and tells which one does: a website has that of another computer of its user's, unless this one is to
   * take its place.
   */
  register: [{ key: string; kind: 'form' | 'beacon'; rotate: boolean }, { key: string }];
  /** What came after `since`. */
  pull: [{ since: number }, { leads: SentForm[]; /** For the next pull. */ cursor: number; more: boolean }];
  /** Forgets what was deleted in the app. */
  ack: [{ ids: string[] }, { removed: number }];
  visits: [object, SiteVisits];
}
