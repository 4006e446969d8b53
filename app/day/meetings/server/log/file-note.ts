import type { App } from '#core/server/app.ts';
import type { Transcript } from '#book/memory/shared/transcript.ts';
import { notes } from '#book/notes/server/door.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { meetingLog } from '../door.ts';
import { recordOf } from './notes.ts';

/** What the AI read in a call, as its note shows it. */
function readings({ summary, signals = [], objections = [], commitments = [], next_steps = [] }: Transcript): Partial<Note> {
  if (!summary) return {};
  return {
    aiEvaluation: summary,
    aiHighlights: [...signals, ...objections],
    aiObjections: objections,
    aiNextSteps: [...new Set([...next_steps, ...commitments])],
  };
}

/** A call as one reads it: headed by its name, for people begin with “Can you hear me?”, and with a line for each thing said. */
function written({ title = '', text = '', segments = [] }: Transcript): string {
  const lines = segments.map(({ text: said }) => said).join('\n');
  // Of a very long call not all segments are kept.
  return `${title}\n${lines.length < text.length ? text : lines}`.trim();
}

/** Puts a call among the notes of its account, once, on the row of its meeting. */
export async function _txFileTranscriptNote({ id }: Transcript, { source }: { source: string }, app: App): Promise<Note | null> {
  const { store } = app;
  const meeting = await app.use(meetingLog).linkRecording(id);
  const transcript = store.get('transcript', id);
  if (!transcript?.text?.trim()) return null;
  const [filed] = await store.find('note', { transcriptId: id });
  if (filed) return filed.aiEvaluation ? filed : store.patch('note', filed.id, readings(transcript), { actor: 'system' });
  const { companyId = '', title, endedAt, createdAt, participants = [] } = transcript;
  const [type, recordId] = companyId ? ['company', companyId] : recordOf(meeting ?? {});
  const date = endedAt || createdAt;
  const speakers = participants.flatMap((one) => (typeof one === 'string' ? one : one.name) || []);
  return app.use(notes).addNoteToEntity(type, recordId, {
    ...readings(transcript),
    ...(title && { title }),
    text: written(transcript),
    kind: 'transcript',
    noteType: 'meeting',
    isTranscript: true,
    ...(speakers.length && { speakers }),
    source,
    transcriptId: id,
    ...(meeting && { activityId: meeting.id }),
    ...(date && { date }),
  });
}
