import { _notesLooksLikeTranscript } from '#book/notes/shared/speech.ts';

/** Whether a text is what was said word for word: with time codes, with the cues of subtitles, by its own heading, or as meeting programs write it. */
export function isTranscript(text: string): boolean {
  const isMarked = text.includes(' - 0:') || text.includes('-->') || text.slice(0, 24).toLowerCase().includes('transcript:');
  return isMarked || _notesLooksLikeTranscript(text);
}

/** What readers may be told of a call: its summary, else its notes, and never what was said word for word. */
export function toldOf({ summary, text }: { summary?: string | undefined; text?: string | undefined }): string {
  return summary || (text && !isTranscript(text) ? text : '');
}
