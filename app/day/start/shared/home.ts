import { route, type Route } from '#core/shared/route.ts';
import type { DaySummary } from './day.ts';

/** One of the few things that everyone does all day. */
export interface BasicsTile {
  k: string;
  icon: string;
  title: string;
  sub: string;
  /** A request that it sends. */
  ask?: string;
  /** What it puts before the name that is typed next. */
  focus?: string;
}
export interface HowTo {
  /** The key of a walkthrough. */
  id: string;
  icon: string;
  title: string;
  sub: string;
}

/** What the user's line of work means for the start page. */
export interface StartPack {
  basics: BasicsTile[];
  howto: HowTo[];
  subtitle: string;
  /** Requests as the user may type them; one that ends in a blank waits for a name. */
  samples: string[];
  /** The keys of `_zvsChip` that stand under the chat box, with their words. */
  chips: { key: string; label: string }[];
  /** The record types that nouns such as "client" name here. */
  hints: { [noun: string]: string };
  /** The user sells homes. */
  re: boolean;
  /** The user holds events. */
  events: boolean;
}

/** What one line of work brings to the start page; what it doesn't name is as for everyone. */
export interface PackStart {
  /** In the place of "Find someone" and "Open an account". */
  find?: Pick<BasicsTile, 'title' | 'sub'>;
  company?: Pick<BasicsTile, 'title' | 'sub'>;
  /** Its lists, in the place of the open deals. Each asks for what the typed request of the same words shows. */
  lists?: (Pick<BasicsTile, 'icon' | 'title' | 'sub'> & { ask: string })[];
  subtitle?: string;
  samples?: string[];
  /** The record types that its nouns name: a "client" is a company. */
  hints?: { [noun: string]: string };
  /** In the place of what sells to companies. */
  howto?: HowTo[];
}

export const startHome: Route<object, { ok: true; listingsOn: boolean; pack?: StartPack; today: DaySummary }> = route(
  'GET',
  '/api/start/home',
);
