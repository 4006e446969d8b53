/** What every AI writing about an account's notes keeps to, so that they never drift apart. */
import type { Config } from '#core/shared/config.ts';
import { unannounced, unfenced } from '#ai/models/shared/own-words.ts';
import { plainForm } from '#ai/models/shared/report-dedupe.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { typesFrom } from '#day/calendar/shared/activity-types.ts';
import { _classifyNoteActivity } from './note-activity.ts';
import { textOf, type Note } from './note.ts';
import { _zvNoteIsTx } from './row.ts';

/** Tells a model who sells here, and that what differs within an account stays apart. */
export function _zvSellerIdentityLines(config: Config): string[] {
  const [seller, about] = [firstText(config, 'companyName', 'orgName'), firstText(config, 'companyDescription')];
  const identity = `You work for ${seller}${about && ` — ${about}`}. ${seller} is the seller; the account is the prospect or customer. Any other vendor, platform or product named in the notes is a competitor that the account is weighing against the seller: never describe its traction as shared or mutual interest.`;
  const segments =
    'Keep segmentation exactly as stated. Where the notes give different regions, divisions, business units or stakeholders different leanings (one region leaning to a competitor while another leans elsewhere), keep that split explicit; never flatten it into a statement about the whole account.';
  return seller ? [identity, segments] : [segments];
}

/** A heading would stand apart from what it was over. */
const heading = /^(?:#{1,6}\s.*|\*\*[^*]+\*\*:?)$/;

/** A next step in a list, or behind an arrow that was typed. */
const arrow = /^(?:[-•*]\s+→|(?:[-•*]\s+)?[-=]>)\s*/;

/** A model's summary in the shape that it was asked for: other text, four status lines and three next steps at most, none twice. */
export function _zvShapeSummary(text: string): string {
  const seen = new Set(['']);
  const lines = unfenced(unannounced(text))
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => !heading.test(line))
    .map((line) => line.replace(/\*\*(.+?)\*\*/g, '$1').replace(arrow, '→ '))
    .filter((line) => !seen.has(plainForm(line)) && seen.add(plainForm(line)));
  const status = lines.filter((line) => /^[-•*]/.test(line)).map((line) => line.replace(/^[-•*]+\s*/, '- '));
  const steps = lines.filter((line) => line.startsWith('→'));
  return [...lines.filter((line) => !/^[-•*→]/.test(line)), ...status.slice(0, 4), ...steps.slice(0, 3)].join('\n');
}

const typeOf = (note: Partial<Note>): string => firstText(note, 'noteType', 'activityType');

/** What kind of note it is, to stand before its text; nothing for a plain one. */
export function _ntPrefix(note: Partial<Note>): string {
  const [type, subject] = [typeOf(note), firstText(note, 'subject').slice(0, 60)];
  const words = type.replaceAll('_', ' ').replace(/(?<=^| )./g, (first) => first.toUpperCase());
  const label = typesFrom(undefined).find(({ key }) => key === type)?.label || words;
  return ['', 'note', 'info'].includes(type) ? '' : `[${label}${subject && `: ${subject}`}] `;
}

/** As pasted transcripts carry them: - 12:05 - */
const timeCode = /[-–] *\d{1,2}:\d\d(:\d\d)? *[-–]/g;

export function _isMeetingNote(note: Partial<Note>): boolean {
  if (_zvNoteIsTx(note) || /^(meeting|call)$/i.test(typeOf(note))) return true;
  return (textOf(note).match(timeCode)?.length ?? 0) >= 2 || _classifyNoteActivity(textOf(note))?.kind === 'connect';
}
