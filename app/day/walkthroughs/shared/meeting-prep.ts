import { route, type Route } from '#core/shared/route.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';

/** A record that a meeting may be with. */
export interface WhoWith {
  type: string;
  id: string;
  name: string;
  /** The company's name; empty without one. */
  company: string;
}
const path = '/api/start/meeting-prep';
export const findWhoWith: Route<{ q: string }, { ok: true; hits: WhoWith[] }> = route('GET', path);

export interface PrepToKeep {
  type: string;
  id: string;
  title?: string;
  /** The prep as text, for a note; empty for none. */
  prep?: string;
  /** Adds a task to prepare, due the day before `when`. */
  task?: boolean;
  /** The meeting's start. */
  when?: string;
  /** The meeting itself; absent for a record without one. */
  meetingId?: string;
}
export const keepPrep: Route<PrepToKeep, { ok: true; parts: Part[] }> = route('POST', `${path}/save`);
