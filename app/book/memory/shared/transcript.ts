import type { BaseRecord } from '#core/shared/records.ts';

export interface Segment {
  /** In milliseconds from the start. */
  from: number;
  to: number;
  /** The same as text. */
  at: string;
  text: string;
}

export const callLists = ['commitments', 'objections', 'next_steps', 'signals', 'risks', 'questions_asked'] as const;
/** What the AI read in a call. */
export type CallReading = { summary: string } & { [List in (typeof callLists)[number]]: unknown[] };

/** A call in words. */
export interface Transcript extends BaseRecord, Partial<CallReading> {
  title?: string;
  participants?: (string | { name?: string; side?: string })[];
  companyId?: string;
  /** The account's name. */
  company?: string;
  /** The live meeting that was recorded. */
  meetingSessionId?: string;
  audioPath?: string;
  text?: string;
  segments?: Segment[];
  durationMs?: number;
  /** When the call ended. */
  endedAt?: string;
  /** The meeting that it was. */
  activityId?: string;
  /** `saved` or `waiting` while its recording waits for the speech-to-text, `done` once the words are in, `failed` when they could not be had. */
  status?: string;
  /** Why there are no words, or no reading of them. */
  aiError?: string;
}

/** When a call began; 0 where nothing tells it. */
export function callStart({ endedAt, createdAt, durationMs = 0 }: Partial<Transcript>): number {
  const end = Date.parse(endedAt || createdAt || '');
  return end ? end - Math.max(0, durationMs) : 0;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    transcript: Transcript;
  }
}

export interface TranscriptJob {
  running: boolean;
  phase: '' | 'converting' | 'transcribing' | 'extracting' | 'done' | 'error';
  pct: number;
  error: string;
  /** Why the AI made no summary of a call whose words are in. */
  unread?: string;
}
