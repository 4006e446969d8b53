import type { External, MeetingCandidate, MeetingPrep, PrepSettings } from '#day/meetings/shared/prep.ts';
import type { PrepView } from '#day/meetings/shared/prep-doc.ts';
import type { WhoWith } from '../../shared/meeting-prep.ts';
import type { FlowState } from '../flow.ts';

/** What is shown of a prep. */
export type ShownPrep = Pick<MeetingPrep, 'sections' | 'subject' | 'startsAt' | 'meetingId'>;

/** The meeting or record that is prepared for. */
export interface Chosen {
  /** Empty for a record without a meeting. */
  meetingId: string;
  type: string;
  id: string;
  name: string;
  company: string;
  title: string;
  /** The meeting's start. */
  when: string;
  url: string;
  external: External[];
  prep?: ShownPrep;
  doc?: PrepView;
}

export interface PrepState extends FlowState {
  meetings: MeetingCandidate[];
  settings: PrepSettings;
  /** The names of the prompts that a prep runs. */
  chosen: string[];
  library: { name: string; webSearch: boolean }[];
  syncedAt: string;
  /** The chosen prompts were changed and are not saved yet. */
  promptsDirty: boolean;
  q: string;
  hits: WhoWith[];
  /** The text that they were found for. */
  foundFor?: string;
  /** The meeting that the search is for, when it was pressed and nobody knew whom it is with. */
  unlinked?: MeetingCandidate | undefined;
  showInternal: boolean;
  showSettings: boolean;
  /** What the calendar has to say. */
  note: string;
  /** The calendar can only be read by its published link. */
  feedAsk: boolean;
  /** Empty until a meeting is picked. */
  o: Partial<Chosen>;
  docBusy: boolean;
  docError: string;
  docNote: string;
  /** What the last press keeps on the record. */
  keep: { note: boolean; task: boolean };
}

/** What other pages open it with. */
export interface PrepOptions {
  meetingId?: string | undefined;
  type?: string | undefined;
  id?: string | undefined;
  name?: string | undefined;
  company?: string | undefined;
  title?: string | undefined;
  when?: string | undefined;
}
