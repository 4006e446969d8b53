import type { County, Probe, RoleMap, ShownSource } from '../../shared/county.ts';

/** A county that was found and checked here, until it is saved. */
export interface FoundCounty {
  url: string;
  map: RoleMap;
  name: string;
  nameOrder: County['nameOrder'];
  canFilterHomes: boolean;
}

/** What the dialog holds while it is open. */
export const state: {
  /** One finder request runs at a time. */
  _reCtyBusy: boolean;
  _reCtyProbe: Probe | undefined;
  _reCtyCustom: FoundCounty | undefined;
  /** What was found is a source now, and closing the dialog loses nothing. */
  isSaved: boolean;
  /** Of the known counties, those that can't tell homes from other parcels. */
  noFilter: Set<string>;
  sources: readonly ShownSource[];
  /** The zips of the homes on file. */
  zips: string;
} = { _reCtyBusy: false, _reCtyProbe: undefined, _reCtyCustom: undefined, isSaved: false, noFilter: new Set(), sources: [], zips: '' };

/** The pick of a county that was found here. */
export const custom = '__custom';
