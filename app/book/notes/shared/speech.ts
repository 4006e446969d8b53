import { _transcriptForModel } from '#day/meetings/shared/transcript-readers.ts';
import { _ebHeaderKey } from '#mail/mailbox/shared/reading/header-block.ts';

const speaker = /^\s*(?:\[[^\]]{0,20}\]\s*)?(\p{Lu}[\p{L}\p{M}.'-]+(?: \p{Lu}[\p{L}\p{M}.'-]+){0,2})\s*:/u;
const timeStamp = /\b\d{1,2}:\d{2}(?::\d{2})?\b/g;
/** An "um" without a mark behind it is a German word. */
const filler = /\b(?:you know|i mean|kind of|sort of|gonna|wanna|uh|um(?=\s*(?:[,.…–—-]|$)))\b|\blike, (?=\w)/g;

/** The names before what was said, as often as they stand there; a pasted mail's "From:" and "Subject:" are none. */
function speakersIn(lines: readonly string[]): string[] {
  return lines.flatMap((line) => (_ebHeaderKey(line) ? [] : (speaker.exec(line)?.[1] ?? [])));
}

/** Whether a whole note reads as the transcript of a conversation. */
export function _notesLooksLikeTranscript(text: string): boolean {
  if (text.length < 400) return false;
  // Those that a meeting program writes are told by their form, whatever the language and however clean the speech.
  if (_transcriptForModel(text).turns > 0) return true;
  const lines = text.split('\n').filter((line) => line.trim());
  const fillers = text.toLowerCase().match(filler)?.length ?? 0;
  let score = fillers >= 3 ? 2 : fillers > 0 ? 1 : 0;
  const speakers = speakersIn(lines);
  // In a conversation somebody speaks again, or as people speak; "Budget: …" and "Timeline: …" head the facts of a note.
  if (speakers.length >= 3 && (fillers > 0 || new Set(speakers).size < speakers.length)) score += 2;
  if ((text.match(timeStamp)?.length ?? 0) >= 3) score += 1;
  return score + (lines.length >= 20 ? 1 : 0) >= 3;
}

const joiners = new Set(['and', 'or', 'then', 'also', 'plus']);
const mostApart = 6;

/** The same three words again soon after, with nothing that makes a list of them. */
function stutters(clause: string): boolean {
  const words = clause
    .replace(/[^\p{L}\p{M}\p{N}\s']/gu, ' ')
    .split(/\s+/)
    .filter(Boolean);
  if (words.length < 6) return false;
  const seen = new Map<string, number>();
  for (let at = 0; at + 3 <= words.length; at++) {
    const triple = words.slice(at, at + 3).join(' ');
    const first = seen.get(triple);
    if (first === undefined) seen.set(triple, at);
    else if (at - first <= mostApart && !words.slice(first + 3, at).some((between) => joiners.has(between))) return true;
  }
  return false;
}

/** Whether a clause that holds a task's words is talk and no task. */
export function _notesClauseIsSpeech(clause: string): boolean {
  const said = clause.toLowerCase();
  if (/\b(?:you know|i mean|kind of|sort of|gonna|wanna)\b/.test(said) || stutters(said)) return true;
  return /\bto do (?:the|that|this|it)$|\b(?:the|a|an|and|but|because|so|that|to|of|in|with|for)$/.test(said.trim());
}
