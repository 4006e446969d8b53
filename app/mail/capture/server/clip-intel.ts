import { randomInt } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import type { Clip } from '../shared/clip.ts';
import { isProfile } from '../shared/linkedin.ts';

const filled = (lines: readonly string[] = []): string[] => lines.filter((line) => line.trim());
const listed = (lines: readonly string[]): string[] => lines.map((line) => `• ${line}`);

function intelOf({ summary = '', facts, signals, capturedAt = '' }: Clip): string {
  const [told, signs] = [filled(facts).slice(0, 10), filled(signals).slice(0, 6)];
  if (!summary.trim() && !told.length) return '';
  const lines = [
    `From their LinkedIn profile (clipped ${localDayOf(capturedAt)})`,
    ...(summary.trim() ? ['', summary.trim()] : []),
    ...(told.length ? ['', ...listed(told)] : []),
    ...(signs.length ? ['', 'Signals:', ...listed(signs)] : []),
  ];
  return lines.join('\n');
}

const letters = (count: number): string => Array.from({ length: count }, () => randomInt(36).toString(36)).join('');

/**
 * Writes what a clipped profile tells as a note on the contact, and gives the note's id. Read again, the clip rewrites
 * that note; where it tells nothing new, a note that the user deleted stays deleted.
 */
export async function _clipPersonIntel(app: App, clip: Clip | null | undefined, contactId: string): Promise<string | null> {
  const text = clip && contactId && isProfile(clip.url) ? intelOf(clip) : '';
  if (!clip || !text) return null;
  const { store } = app;
  const key = `${clip.id}:${contactId}`;
  const last = clip.personNote;
  // A note moves with its contact when that is merged into another one.
  const earlier = last && (last.key === key || store.get('note', last.id)?.entityId === contactId) ? last : undefined;
  if (earlier?.text === text) return earlier.id;
  const at = new Date(app.now()).toISOString();
  const companyId = store.get('contact', contactId)?.companyId;
  const note =
    (earlier && (await store.patch('note', earlier.id, { text }))) ??
    (await store.put('note', {
      id: `note-clip-${letters(8)}`,
      entityType: 'contact',
      entityId: contactId,
      ...(companyId && { companyId }),
      text,
      noteType: 'intel',
      kind: 'clip_profile',
      source: 'clip',
      clipId: clip.id,
      url: clip.url,
      date: at,
    }));
  // The note stands; that the clip could not be marked only means that it may be written once more.
  await store
    .patch('clip', clip.id, { personNote: { key, id: note.id, text } })
    .catch((error: Error) => app.log(`[clip] ${error.message}`));
  return note.id;
}
