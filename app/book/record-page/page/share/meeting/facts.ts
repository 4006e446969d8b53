import { itemTexts } from '#book/notes/shared/evaluation.ts';
import { mentionsOf, type Note } from '#book/notes/shared/note.ts';
import { _noteTs } from '#book/notes/shared/row.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { accountName } from './account-name.ts';

/** A list of the summary: its heading, its colour on paper, and what stands in it. */
export interface Part {
  label: string;
  colour: string;
  items: string[];
}

/** The text of an item, which an AI may have wrapped into something with a title. */
function itemText(item: unknown): string[] {
  const { text, title } = Object(item) as { text?: unknown; title?: unknown };
  return itemTexts([text || title || item]);
}

function part(label: string, colour: string, items: unknown): Part {
  return { label, colour, items: Array.isArray(items) ? items.flatMap(itemText) : [] };
}

/** The lists that a meeting left, without the empty ones. */
export function partsOf({ aiHighlights, aiNextSteps, aiCustomerActions }: Note): Part[] {
  const all = [
    part('Highlights', '#0e7490', aiHighlights),
    part('What we owe them', '#15803d', aiNextSteps),
    part('What they owe us', '#b45309', aiCustomerActions),
  ];
  return all.filter(({ items }) => items.length > 0);
}

export function hasSummary({ aiEvaluation, aiHighlights }: Note): boolean {
  return Boolean(aiEvaluation?.trim()) || Boolean(aiHighlights?.length);
}

/** The day of a meeting, in words; empty when nothing tells it. */
export function when(note: Note): string {
  const at = _noteTs(note);
  return at ? new Date(at).toLocaleDateString(undefined, { month: 'short', day: 'numeric', year: 'numeric' }) : '';
}

/** Whom the note names, and who spoke; a recording may know somebody only as "Speaker 2". */
export function people(note: Note): string[] {
  const named = mentionsOf(note).flatMap(({ type = 'contact', label }) => (type === 'contact' && label ? [label] : []));
  const spoke = (note.speakers ?? []).map((one) => (typeof one === 'string' ? one : (one.name ?? '')));
  return [...new Set([...named, ...spoke.filter((name) => name && !/^speaker\W*\w{1,2}$/i.test(name))])];
}

/** What the files of a meeting are called, before what is in them. */
export function fileBase(note: Note): string {
  const at = _noteTs(note);
  const name = (accountName() || 'Meeting')
    .replace(/[^\p{L}\p{N}]+/gu, '_')
    .replace(/^_|_$/g, '')
    .slice(0, 60);
  return [name || 'Meeting', at > 0 && localDay(new Date(at))].filter(Boolean).join('_');
}
