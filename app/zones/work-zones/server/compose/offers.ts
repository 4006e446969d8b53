// The tasks that a page offers its reader: those that are theirs by name.
import { unaccented } from '#core/shared/searched.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { _personNameStrip, splitName } from '#book/contacts/shared/person-name.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { isKeptToTeam, textOf } from '#book/notes/shared/note.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { WorkTodo } from '#zones/hub/shared/work.ts';
import { callStepsLive } from '../../shared/account-rows.ts';
import { mostOffered } from '../../shared/differences.ts';
import { personKey } from '../../shared/rules.ts';
import { inLine } from '../../shared/sections/lines.ts';
import { liveSteps } from '../../shared/sections/live-dates.ts';
import type { PageAccount } from '../door.ts';

/** Matches the reader where their whole name stands, however its accents and apostrophes are typed, with its titles or without, or an address of theirs. */
function namesThem({ name = '', email }: WorkZone): (text: string) => boolean {
  const { first, last } = splitName(_personNameStrip(name));
  const whole = [name.trim(), `${withoutTitle(first)} ${last}`.trim()].filter((one) => one.includes(' '));
  const names = [...whole, email].filter(Boolean).map((one) => RegExp.escape(unaccented(one)));
  const form = new RegExp(`(?<![\\p{L}\\p{N}])(?:${names.join('|')})(?![\\p{L}\\p{N}])`, 'iu');
  return (text) => names.length > 0 && form.test(unaccented(text));
}

/** What a reader asks for names them too, and is for the owner to do. */
const asksOwner = /^work_zone/;
const isTask = ({ activityType = '', status = '' }: Activity): boolean =>
  /task|to-?do|follow/i.test(activityType) && !/done|complete|closed|cancel/i.test(status);

interface Step {
  id: string;
  text: string;
}
/** What a call's evaluation says comes next, by the note that holds it. */
export function stepsOfCalls({ notes }: PageAccount['facts'], now: number): { id: string; title: string; at: string; steps: Step[] }[] {
  const calls = notes
    .filter((note) => !isKeptToTeam(note) && note.aiNextSteps?.length)
    .map((note) => ({
      id: note.id,
      title: note.title || cut(textOf(note), 60) || 'Call',
      at: firstText(note, 'meetingDate', 'date', 'createdAt'),
      steps: firstOf(note.aiNextSteps, 8).flatMap((one, at): Step | [] => {
        const text = inLine(typeof one === 'string' ? one : firstText(one, 'text', 'title', 'step'), 200);
        return text && liveSteps(text, now) ? { id: `${note.id}.${at}`, text } : [];
      }),
    }));
  return calls.filter((call) => call.steps.length > 0 && callStepsLive(call, calls, now));
}

export function offersOf({ cid, name, facts }: PageAccount, zone: WorkZone, sender: string, now: number): WorkTodo[] {
  const isNamed = namesThem(zone);
  const isTheirs = ({ assignee = '', subject = '', source = '' }: Activity): boolean =>
    isNamed(assignee) ||
    // A task that names nobody is the owner's own.
    (assignee.trim() !== '' && personKey(assignee) === personKey(zone.name)) ||
    (!asksOwner.test(source) && isNamed(subject));
  const tasks = facts.activities
    .filter((one) => isTask(one) && isTheirs(one))
    .map((one): WorkTodo => ({ id: one.id, subject: cut(one.subject, 200), due: cut(one.dueDate, 10), source: 'task' }));
  const steps = stepsOfCalls(facts, now).flatMap((call) =>
    call.steps.filter(({ text }) => isNamed(text)).map(({ id, text }): WorkTodo => ({ id, text, due: '', source: 'call' })),
  );
  return [...tasks, ...steps]
    .filter(({ id }) => !Object.hasOwn(zone.declined ?? {}, id) && !Object.hasOwn(zone.ticked ?? {}, id))
    .slice(0, mostOffered)
    .map((one) => ({ ...one, cid, account: name, from: sender, ...(!Object.hasOwn(zone.accepted ?? {}, one.id) && { offer: true }) }));
}
