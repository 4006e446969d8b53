import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Hit, Question, Started } from '../shared/memory.ts';
import type { Recalled } from '../shared/prompts.ts';
import type { Segment, Transcript, TranscriptJob } from '../shared/transcript.ts';

export interface Memory {
  /** The passages closest in meaning; `note` tells why there are none. Throws a sentence when the question can't be embedded. */
  search(question: Question): Promise<{ hits: Hit[]; note?: string }>;
  /** Forgets one record's passages, and gives their number. A record that is deleted from the store is forgotten by itself. */
  removeRef(kind: string, refId: string): number;
  /** Has the next search load the vectors again; every write of memory's own does so by itself. */
  invalidateCache(): void;
}
export const memory: Service<Memory> = service('memory');

export interface RecallRequest {
  question: string;
  companyId?: string;
  company?: string;
  /** Looks into other accounts too. */
  similar?: boolean;
  /** How many hits of the organization's own resources. */
  orgK?: number;
  timeoutMs?: number;
}
/** The work side's history for a prompt, to be written with `forPrompt` of `shared/prompts.ts`. Never throws. */
export const _recall: Service<(request: RecallRequest) => Promise<Recalled>> = service('recall');

export interface Shelved {
  /** For the prompt; empty when nothing fits. */
  text: string;
  /** The titles of what it was made from. */
  sources: string[];
  note: string;
}
/** The organization's own resources for a mail that is being drafted. */
export interface DraftShelf {
  /** Never throws. */
  forDraft(request: { entityType: string; entityId: string; intent?: string | undefined }): Promise<Shelved>;
  /** Has the documents indexed five seconds after the last call; a change on the shelf does so by itself. */
  reindex(): true;
  kick(second?: boolean): Promise<Started | { ok: false; error: string }>;
}
export const _draftShelf: Service<DraftShelf> = service('the draft shelf');

/** Speech to text; fails with a sentence. */
export type Transcribe = (
  audioPath: string,
  onProgress: (progress: { phase: TranscriptJob['phase']; pct?: number }) => void,
) => Promise<{ text: string; segments: Segment[] }>;

/** What fills a stored transcript in. Neither job throws: what fails is written on the record. */
export interface TranscriptJobs {
  /** Turns the record's recording into words, and has the AI read them. Nothing starts while another runs. */
  transcribe(id: string, speechToText: Transcribe): Promise<void>;
  /** Has the AI read a call whose words came as text. */
  extract(id: string): Promise<void>;
  job(): TranscriptJob;
}
export const transcriptJobs: Service<TranscriptJobs> = service('transcript jobs');

/** How other features take part in a call that was read; what fails here is logged. */
export interface CallHooks {
  /** Files the call's note on its account. Called twice for one recording, and must file once. */
  _txFileTranscriptNote?(transcript: Transcript, options: { source: 'recording' }, app: App): unknown;
  /** Folds the call into its account's brief. */
  _briefFold?(companyId: string, transcript: Transcript, app: App): unknown;
  /** Tells teammates of a call that was read. Called again once a call is filed, and must tell once. */
  _tsJournalCall?(transcript: Transcript, app: App): unknown;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    calls?: CallHooks;
  }
}
