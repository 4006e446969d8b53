import { route, type Route } from '#core/shared/route.ts';
import type { Transcript, TranscriptJob } from '#book/memory/shared/transcript.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Paths, where the programs and the model are not found by themselves. */
    whisperBin?: string;
    ffmpegBin?: string;
    whisperModel?: string;
  }
}

/** What this computer has to turn speech into text; paths are empty for what is missing. */
export interface SpeechTools {
  whisper: string;
  ffmpeg: string;
  model: string;
  models: string[];
  ready: boolean;
  /** Only what whisper.cpp can't read unchanged needs it. */
  needsFfmpeg: boolean;
  /** The command that brings each. */
  install: Record<'whisper' | 'ffmpeg' | 'model', string>;
}

interface Done {
  ok: true;
}
export const transcribeStatus: Route<object, Done & { tools: SpeechTools; job: TranscriptJob }> = route('GET', '/api/transcribe/status');

export interface NewCall {
  /** Of the file, without the full stop. */
  ext: string;
  title?: string;
  companyId?: string;
  /** A JSON list where it travels in an address. */
  participants?: string;
  activityId?: string;
  /** The live meeting that was recorded. */
  meetingSessionId?: string;
  /** When the call ended, ISO; now when absent. */
  endedAt?: string;
  durationMs?: number;
  /** A UUID of the sender's own. Sent again, as after an answer that was lost, a recording is not kept twice. */
  recordingId?: string;
}
/**
 * The body is the recording itself. A caller of its own may also send one JSON object with these fields, the people as a list
 * and the recording in base64 as `audio`. `pending` when it is kept and waits for the speech-to-text to be installed.
 */
export const startTranscribing: Route<NewCall, Done & { id: string; pending?: true }> = route('POST', '/api/transcribe/start');
/** Status 412 while the speech-to-text is missing. */
export const retryTranscribing: Route<{ id: string }, Done> = route('POST', '/api/transcribe/retry');

export type Call = Omit<Transcript, 'text' | 'segments' | 'audioPath'>;
export const listCalls: Route<{ mode?: string }, Done & { calls: Call[] }> = route('GET', '/api/transcript/list');
export const getCall: Route<{ id: string }, Done & { transcript: Transcript }> = route('GET', '/api/transcript/get');
/** Gives the company's name. */
export const fileCall: Route<{ id: string; companyId: string }, Done & { company: string }> = route('POST', '/api/transcript/file');
/** Its recording and what memory holds of it go too. */
export const deleteCall: Route<{ id: string }, Done> = route('POST', '/api/transcript/delete');
