import type { SentFollowUps } from '#outreach/sequences/server/door.ts';

/** What a website answered. */
export interface PageRead {
  /** 0 when there was no answer at all. */
  status: number;
  ms: number;
  bytes: number;
  /** The address after redirects. */
  url: string;
  html: string;
}

/** What the worker can't do by itself: it has a process of its own, reads the book, and asks the server for the rest. */
export interface Host {
  readPage(url: string): Promise<PageRead>;
  /** Fills the fields that a company lacks; gives the names of those it took. */
  fillCompany(id: string, fields: { [field: string]: string }): Promise<string[]>;
  /** Cancels or holds the queued mails of contacts as their status asks; gives their number. */
  settleMails(status: string, contactIds: string[]): Promise<number>;
  /** The ids of a table's records that no report on the user's work counts: those of their own life, and those under review. */
  notOfWork(table: string): Promise<string[]>;
  /** Sends the queued mails that are due; with `withTodays` also those of later today. */
  sendDue(withTodays: boolean): Promise<SentFollowUps>;
}

/** One call of the host, and what came of it. */
export interface HostCall {
  id: number;
  name: keyof Host;
  given: unknown[];
}
export type HostAnswer = { id: number; answer: unknown } | { id: number; error: string };

export interface WorkerJob {
  mode: string;
  /** The database. */
  path: string;
  reportsFolder: string;
  /** How many websites it reads side by side. */
  atOnce: number;
}
