/** What came of a meeting as its transcript tells it, without an AI. */
import { _notesDetectTasks, taskDay } from '#book/notes/shared/detect-tasks.ts';
import { leavesPriceOut } from '#book/notes/shared/evaluation.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { greetingTo, type Plan } from '../../shared/after.ts';
import { notedOn, type Context } from './context.ts';
import { clean, normalizePlan } from './plan.ts';

const PRICE_WORDS =
  /\b(?:pric(?:e|es|ing)|quot(?:e|es|ation)|costs?|budget|discount|per (?:seat|user|month|year)|invoice|fees?)\b|[$€£]\s?\d/i;
const longestSearched = 60_000;

function items(value: unknown): string[] {
  const list: unknown[] = Array.isArray(value) ? value : String(value ?? '').split(/[\r\n]+/);
  return list
    .map((item) => {
      const { text, what } = Object(item) as { text?: unknown; what?: unknown };
      return (clean(item) || clean(text) || clean(what)).replace(/^(?:[-–*•]|\d{1,2}[.)])\s+/, '');
    })
    .filter(Boolean);
}

/** Items often come headed, as in "Pricing: send the quote". A time of day is no head. */
function unlabelled(item: string): string {
  return /^[^:]{1,59}:\s+(\S.*)$/s.exec(item)?.[1] ?? item;
}

/** The tasks that notes tell of are offered: nobody said that they were agreed. */
function suggestionsFrom(context: Context): Plan['suggestions'] {
  return notedOn(context).flatMap(({ text, written }) =>
    _notesDetectTasks(text).map((task) => ({
      title: task.subject,
      why: 'From a note',
      due: taskDay(task, written, new Date(context.now)),
    })),
  );
}

export function fallbackPlan(context: Context): Plan {
  const { meeting, transcript, txNote, company, to, now } = context;
  const note: Partial<Note> = txNote ?? {};
  const steps = (...lists: unknown[]): string[] => [...new Set(lists.flatMap(items).map(unlabelled))];
  const ours = steps(transcript?.next_steps, transcript?.commitments, note.aiNextSteps);
  const theirs = steps(note.aiCustomerActions);
  const spoken = transcript?.text || (txNote ? textOf(txNote) : '');
  const isPriced = PRICE_WORDS.test(spoken.slice(0, longestSearched));
  const open = clean(note.aiOpenPricing) || (isPriced ? 'Pricing came up in the conversation.' : '');
  const pricing = leavesPriceOut(open) ? '' : open;
  const recap = clean(transcript?.summary) || clean(note.aiEvaluation);
  const highlights = steps(note.aiHighlights).slice(0, 4);

  const name = company?.name ?? '';
  const isToday = localDay(new Date(meeting.meetingStart ?? now)) === localDay(new Date(now));
  const plan = {
    recap,
    plan: ours.slice(0, 5),
    ourSteps: ours.slice(0, 6),
    theirSteps: theirs.slice(0, 6),
    pricing: { mentioned: pricing !== '', what: pricing },
    email: {
      subject: ['Thank you, and next steps', name || (meeting.subject ?? '').slice(0, 60)].filter(Boolean).join(' — '),
      greeting: greetingTo(to),
      thanks: `Thank you for your time${isToday ? ' today' : ''}${name && ` and for walking us through where ${name} is headed`}.`,
      recap: highlights.length ? highlights : [recap],
      nextSteps: [
        ...ours.slice(0, 4).map((what) => ({ what, who: 'Us' })),
        ...theirs.slice(0, 3).map((what) => ({ what, who: name || 'You' })),
      ],
      pricing: pricing && 'As discussed, I’ve included our pricing below/attached — happy to walk through it.',
      closing: 'Let me know if I missed anything.',
    },
    suggestions: suggestionsFrom(context),
  };
  return normalizePlan(plan, now);
}
