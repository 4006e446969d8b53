import { ask } from '#core/page/ask.ts';
import { html, type Html } from '#core/page/html.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import { hasBooked, sequenceName, standing } from '#book/contacts/shared/outreach-words.ts';
import { heldPeople, sequenceList } from '#outreach/sequences/shared/sequence.ts';
import { firstText } from '../../shared/first-text.ts';
import type { Tone } from './marks.ts';

/** Where a person stands in outreach. */
export interface SequenceStatus {
  label: string;
  /** `transparent` for a state that is only outlined. */
  bg: string;
  color: string;
}

const over = /^(opt[^a-z]?out|undeliverable|bounced|replied|remove|stopped|unenrolled|paused|inactive|call booked)$/i;

const namesById = new Map<string, string>();
let held: ReadonlySet<string> = new Set();

/** Reads what the sequences are called and whom they leave waiting; a contact's record holds only the id of its own. */
export async function readSequences(): Promise<void> {
  const [answer, waiting] = await Promise.all([ask(sequenceList, { includeArchived: '1' }), ask(heldPeople, {})]);
  if (waiting.ok) held = new Set(waiting.contactIds);
  if (answer.ok) for (const { id, name = '' } of answer.sequences) namesById.set(id, name);
}

export const nameOfSequence = (id: string): string | undefined => namesById.get(id);
export const isHeld = (contactId: string): boolean => held.has(contactId);

function state(label: string, tone?: Tone): SequenceStatus {
  if (!tone) return { label, bg: 'transparent', color: 'var(--muted)' };
  return { label, bg: `color-mix(in srgb, var(--${tone}) 12%, transparent)`, color: `var(--ink-${tone})` };
}

const shown: readonly (readonly [status: RegExp, label: string, tone?: Tone])[] = [
  [/^replied$/i, 'Replied', 'green'],
  [/^call booked$/i, 'Call booked', 'green'],
  [/^undeliverable$/i, 'Undeliverable', 'red'],
  [/^bounced$/i, 'Bounced', 'red'],
  [/^paused$/i, 'Paused', 'amber'],
  [/^(inactive|stopped)$/i, 'Inactive'],
  [/^unenrolled$/i, 'Unenrolled'],
];

export function _seqStatusForRow(row: AnyRecord): SequenceStatus {
  if (hasOptedOut(row)) return state('Opt-out', 'red');
  const status = firstText(row, 'status');
  const [, label, tone] = shown.find(([words]) => words.test(status)) ?? [];
  if (label) return state(label, tone);
  const words = standing(row, nameOfSequence, isHeld);
  return words === 'Not enrolled' ? state(status || words) : state(words, words.startsWith('Paused') ? 'amber' : 'green');
}

/** Where a contact stands, as a pill. */
export function _renderSeqStatusPill(row: AnyRecord): Html {
  const { label, bg, color } = _seqStatusForRow(row);
  return html`<span class="${bg === 'transparent' ? 'state outlined' : 'state'}" style="background:${bg};color:${color}">${label}</span>`;
}

/** The sequence that a contact is in now; its state is told by the status. */
export function _renderSeqNameOnly(row: AnyRecord): Html {
  const isOver = hasOptedOut(row) || hasBooked(row) || over.test(firstText(row, 'status'));
  const name = isOver ? '' : sequenceName(row, nameOfSequence);
  return name ? html`${name}` : html`<span class="muted">—</span>`;
}
