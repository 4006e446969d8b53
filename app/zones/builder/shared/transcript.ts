/** Whether a text is what was said word for word: with time codes, with the cues of subtitles, or by its own heading. */
export function isTranscript(text: string): boolean {
  return text.includes(' - 0:') || text.includes('-->') || text.slice(0, 24).toLowerCase().includes('transcript:');
}

/** What readers may be told of a call: its summary, else its notes, and never what was said word for word. */
export function toldOf({ summary, text }: { summary?: string | undefined; text?: string | undefined }): string {
  return summary || (text && !isTranscript(text) ? text : '');
}
