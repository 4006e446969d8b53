import { aFlag, anObject, aText, inputOf, type ToolInput } from '#ai/tools/shared/tool.ts';
import { draftFromOutside } from '#ai/agents/shared/queue-routes.ts';
import { _cfDayOf, instantOf } from '#book/records/shared/calendar-day.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import {
  afterMeeting as after,
  followUp as applyAfter,
  heldMeetings as held,
  readMeeting as readAfter,
  type AfterView,
  type DealUpdated,
  type HeldMeeting,
  type OurStep,
  type Step,
} from '#day/meetings/shared/after.ts';
import { correctMeeting as correct, decideMeeting as decide } from '#day/meetings/shared/log.ts';
import {
  buildPrepDoc as buildPrepDocument,
  prepCandidates as upcoming,
  readPrepDoc as prepDocument,
  writePrep as prepare,
  type MeetingCandidate,
} from '#day/meetings/shared/prep.ts';
import type { Io } from './io.ts';
import { aChoice, dayOf, dotted, lines, objectOf, objectsOf, oneOf, required, someObjects, textOf, type OutsideTool } from './tool.ts';

const outcomes = ['held', 'not_held', 'rescheduled'] as const;
const heldMeeting = aText('The meeting’s activity id, from list_meetings.');
/** One that is still to come is listed by where it stands and its id there. */
const activityOf = (args: ToolInput): string => required(args, 'activity_id').replace(/^act:/, '');
const clock = localFormat('en-US', { weekday: 'short', month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });
/** A meeting for a whole day has no hour. */
const wholeDay = localFormat('en-US', { weekday: 'short', month: 'short', day: 'numeric' });
const timeOf = (at: string): string => (Number.isNaN(instantOf(at)) ? at : (_cfDayOf(at) === at ? wholeDay : clock).format(instantOf(at)));
const stepLine = ({ what, who, when, due }: Step & Partial<OurStep>): string => `- ${dotted(what, who, due || when)}`;

function afterText({ meeting, company, opps, plan, email }: AfterView): string {
  const changes = Object.entries(plan?.opp ?? {}).flatMap(([field, change]) =>
    change?.to ? [`- ${dotted(`${field} → ${textOf(change.to)}`, change.why)}`] : [],
  );
  return lines(
    dotted(meeting.subject, timeOf(meeting.when), company?.name),
    plan?.recap,
    plan?.ourSteps?.length && ['Our next steps:', ...plan.ourSteps.map(stepLine)],
    plan?.theirSteps?.length && ['Their next steps:', ...plan.theirSteps.map(stepLine)],
    changes.length && ['Proposed changes to the deal:', ...changes],
    opps.length && ['Deals of the account:', ...opps.map(({ id, name, stage }) => `- [${id}] ${dotted(name, stage)}`)],
    email && `A thank-you is ready to be drafted: "${email.subject}".`,
    'Nothing was changed. Ask the user what to keep, then call after_meeting_apply.',
  );
}

/** What was asked of the deal in a form that can't be used is named: it stays as it was. */
function dealText(opp: DealUpdated | null, updates: ToolInput): string {
  if (opp?.ok === false) return `The deal was not updated: ${opp.error}`;
  const saved = opp?.fields ?? [];
  const left = Object.entries(updates).flatMap(([field, to]) => (saved.includes(field) ? [] : `${field} "${textOf(to)}"`));
  return lines(
    saved.length && `The deal is updated: ${saved.join(', ')}.`,
    left.length &&
      `Not changed, for it can’t be read: ${left.join(', ')}. Give stage, nextStep, closeDate as YYYY-MM-DD or amount as a plain number.`,
  );
}

async function draftThanks(io: Io, activityId: string): Promise<string> {
  const { email, to = [], company } = await io.api(after, { activityId });
  const recipients = to.map((guest) => guest.email).join(', ');
  if (!email || !recipients) return 'No thank-you was drafted: the meeting has no guest with an address, or was not read yet.';
  const about = company?.id ? { entity_type: 'company', entity_id: company.id } : {};
  await io.api(draftFromOutside, {
    to: recipients,
    subject: email.subject,
    body: email.html,
    why: 'A thank-you after the meeting',
    ...about,
  });
  return `The thank-you to ${recipients} waits under "Waiting on you" for the user to send.`;
}

export const TOOLS: OutsideTool[] = [
  {
    name: 'list_meetings',
    description: 'The user’s upcoming meetings, and those held in the last seven days, with their ids.',
    input_schema: inputOf(),
    presses: [upcoming, held],
    async run(_, io) {
      const [next, past] = await Promise.all([io.api(upcoming, {}), io.api(held, {})]);
      const nextLine = ({ id, startsAt = '', subject, rec, prep }: MeetingCandidate): string =>
        `- [${id}] ${dotted(timeOf(startsAt), subject, rec?.name, prep?.ok && 'prep ready')}`;
      const pastLine = ({ id, when, subject, company, recorded, followedUp }: HeldMeeting): string =>
        `- [${id}] ${dotted(timeOf(when), subject, company, recorded && 'recorded', followedUp ? 'followed up' : 'not followed up')}`;
      return lines(
        'Upcoming:',
        lines(next.meetings.map(nextLine)) || '- none',
        'Held in the last 7 days:',
        lines(past.meetings.map(pastLine)) || '- none',
      );
    },
  },
  {
    name: 'meeting_prep_document',
    description: 'The prep document of an upcoming meeting. With build, zovira’s own AI writes one where there is none.',
    input_schema: inputOf(
      { meeting_id: aText('From list_meetings.'), build: aFlag('Have it written when there is none yet.') },
      'meeting_id',
    ),
    presses: [prepDocument, upcoming, prepare, buildPrepDocument],
    async run(args, io) {
      const meetingId = required(args, 'meeting_id');
      const saved = (await io.api(prepDocument, { meetingId })).doc?.text;
      if (saved || args['build'] !== true)
        return saved || 'No prep document for this meeting yet. Call again with build true, or write one from get_record_context.';
      const meeting = (await io.api(upcoming, {})).meetings.find(({ id }) => id === meetingId);
      if (!meeting) throw new Error(`no upcoming meeting with id ${meetingId}. Use list_meetings.`);
      const { prep } = await io.api(prepare, { meetingId, ...meeting.rec, title: meeting.subject, when: meeting.startsAt });
      if (prep.error) throw new Error(`The prep was not written: ${prep.error}`);
      return (await io.api(prepDocument, { meetingId })).doc?.text || (await io.api(buildPrepDocument, { meetingId })).doc.text;
    },
  },
  {
    name: 'mark_meeting',
    description: 'Say whether a meeting was held, not held or rescheduled.',
    input_schema: inputOf({ activity_id: heldMeeting, outcome: aChoice('What became of it.', outcomes) }, 'activity_id', 'outcome'),
    presses: [decide],
    async run(args, io) {
      const outcome = oneOf(args, 'outcome', outcomes);
      const { activity } = await io.api(decide, { activityId: activityOf(args), outcome });
      const when = activity.meetingStart || activity.dueDate;
      return `"${activity.subject ?? 'The meeting'}"${when ? ` of ${timeOf(when)}` : ''} is marked ${outcome.replace('_', ' ')}.`;
    },
  },
  {
    name: 'correct_meeting',
    description: 'Move a held meeting, with its transcript and notes, to the day it really took place or to the right account.',
    input_schema: inputOf(
      { activity_id: heldMeeting, date: aText('YYYY-MM-DD.'), company_id: aText('The right account’s id.') },
      'activity_id',
    ),
    presses: [correct],
    async run(args, io) {
      const [date, companyId] = [dayOf(args, 'date'), textOf(args['company_id'])];
      if (!date && !companyId) throw new Error('give date, company_id or both');
      const { subject, changed } = await io.api(correct, {
        activityId: activityOf(args),
        ...(date && { date }),
        ...(companyId && { companyId }),
      });
      return changed.length ? `"${subject}" is now ${changed.join(' and ')}.` : `"${subject}" was so already; nothing changed.`;
    },
  },
  {
    name: 'after_meeting_read',
    description: 'What came of a held meeting: the recap, both sides’ next steps and proposed changes to the deal.',
    input_schema: inputOf({ activity_id: heldMeeting, fresh: aFlag('Read it anew though it was read before.') }, 'activity_id'),
    presses: [after, readAfter],
    async run(args, io) {
      const which = { activityId: activityOf(args) };
      const saved = await io.api(after, which);
      return afterText(saved.plan && args['fresh'] !== true ? saved : await io.api(readAfter, which));
    },
  },
  {
    name: 'after_meeting_apply',
    description: 'Carry out what the user agreed to after a meeting: add tasks, change the deal, draft the thank-you. Sends nothing.',
    input_schema: inputOf(
      {
        activity_id: heldMeeting,
        tasks: someObjects('Tasks to add.', inputOf({ subject: aText('What is to be done.'), due: aText('YYYY-MM-DD.') }, 'subject')),
        deal_id: aText('The deal to change.'),
        deal_updates: anObject('Any of stage, nextStep, closeDate and amount.'),
        thank_you: aFlag('Draft the thank-you, for the user to send.'),
      },
      'activity_id',
    ),
    presses: [applyAfter, after, draftFromOutside],
    async run(args, io) {
      const [activityId, oppId, email] = [activityOf(args), textOf(args['deal_id']), args['thank_you'] === true];
      const asked = objectsOf(args['tasks']).map((task) => ({ subject: required(task, 'subject'), due: dayOf(task, 'due') }));
      const updates = oppId ? objectOf(args['deal_updates']) : {};
      const { tasks, opp } = await io.api(applyAfter, {
        activityId,
        tasks: asked,
        opp: oppId ? { oppId, updates } : null,
        email,
      });
      return lines(
        tasks.map((task) => (task.ok ? `Added the task "${task.subject}".` : `The task "${task.subject}" was not added: ${task.error}`)),
        dealText(opp, updates),
        email && (await draftThanks(io, activityId).catch((error: Error) => `No thank-you was drafted: ${error.message}`)),
        'The meeting is marked followed up.',
      );
    },
  },
];
