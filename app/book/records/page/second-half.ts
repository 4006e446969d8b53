import { expose } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import * as handlers from './handlers.ts';
import './index.ts';
import { onePerAddress } from './lists/contacts.ts';
import { allRows } from './lists/list.ts';
import { readLastList } from './lists/open.ts';
import './grid.css';
import './related/related.css';

type Own = typeof handlers;
interface LoadedLists {
  readonly allCompanies: AnyRecord[];
  readonly _allOpps: AnyRecord[];
  readonly _allContactsFull: AnyRecord[];
  readonly _allContactsData: AnyRecord[];
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own, LoadedLists {}
}
expose(handlers);
Object.defineProperties(window, {
  allCompanies: { get: () => allRows('company') },
  _allOpps: { get: () => allRows('opportunity') },
  _allContactsFull: { get: () => allRows('contact') },
  _allContactsData: { get: () => onePerAddress(allRows('contact')) },
});
requestIdleCallback(readLastList);
