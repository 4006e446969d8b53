import type { Captured } from '../shared/capture.ts';

/** For each item of a list, whether it is ticked. */
export type Ticks = { [at: number]: boolean };
export interface CaptureState extends Captured {
  sourceUrl: string;
  sourceTitle: string;
  selCo: Ticks;
  selCt: Ticks;
  selNote: Ticks;
  selEv: Ticks;
}

export function newState(sourceUrl = '', sourceTitle = ''): CaptureState {
  return { sourceUrl, sourceTitle, companies: [], contacts: [], notes: [], events: [], selCo: {}, selCt: {}, selNote: {}, selEv: {} };
}

/** The lists of a capture with the ticks of each, in the order in which they are shown. */
export const lists = [
  { key: 'companies', ticks: 'selCo', title: 'Companies' },
  { key: 'contacts', ticks: 'selCt', title: 'Contacts' },
  { key: 'notes', ticks: 'selNote', title: 'Notes' },
  { key: 'events', ticks: 'selEv', title: 'Events' },
] as const;
export type ListKey = (typeof lists)[number]['key'];

export const shared: { state: CaptureState | null } = { state: null };

export function find<Kind extends HTMLElement>(id: string): Kind | null {
  return document.getElementById(id) as Kind | null;
}
