import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { SearchHit } from '../shared/search-all.ts';

export { called, peopleCalled } from './people-called.ts';

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What is searched beside the texts on file, on one side of the wall where a mode is given. It leads the answer: it is to be little. */
    searchedToo?(typed: string, mode: string, app: App): Promise<SearchHit[]>;
  }
}

export interface Known {
  type: 'company' | 'contact' | 'lead';
  id: string;
}
export interface Mention {
  /** The words as the text has them, and where. */
  text: string;
  start: number;
  end: number;
  /** All who go by that name. */
  records: Known[];
}

/** Lookups that cost the same on a book of any size. */
export interface Addresses {
  /** Contacts first, then leads. */
  withAddress(address: string): Known[];
}
export interface Names extends Addresses {
  /** Companies, with or without their legal form, and people by their full name: whole words, the longest run first. */
  mentionedIn(text: string): Mention[];
  /** Companies and contacts whose name has this first word. */
  beginningWith(word: string): Known[];
  withPhone(phone: string): Known[];
}

/** `(await app.use(nameIndex)()).mentionedIn(…)`: the index, once it has caught up with what was written. */
export const nameIndex: Service<() => Promise<Names>> = service('the index of names');
/** The same for whoever asks only by address: every mail that goes out does, and needs no names in memory. */
export const addressIndex: Service<() => Promise<Addresses>> = service('the index of addresses');

export interface TextSearch {
  /** The newest notes, mails, activities or documents in which every one of the words begins a word. */
  holding(table: string, words: readonly string[], most: number): Promise<{ id: string; title: string; body: string }[]>;
  /** The same without their texts, of several tables at once. */
  idsHolding(words: readonly string[], tables: readonly string[], most: number): Promise<string[]>;
}
export const textSearch: Service<TextSearch> = service('the search of what was written');
