import { draftFromOutside, proposalQueue } from '#ai/agents/shared/queue-routes.ts';
import type { Proposal } from '#ai/agents/shared/proposal.ts';
import { aFlag, aText, inputOf, someTexts } from '#ai/tools/shared/tool.ts';
import { _cfDayOf, _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { activityList, createActivity, type ShownActivity } from '#day/calendar/shared/activity-routes.ts';
import { savePrompt, type PromptToSave } from '../../shared/library.ts';
import { describeJobs, saveAiWork, writingJobList } from '../../shared/writing-jobs.ts';
import { nameOfRecord } from './save-file.ts';
import { aChoice, dayOf, lines, oneOf, required, textOf, textsOf, type OutsideTool } from './tool.ts';

const taskTypes = ['contact', 'company', 'opportunity'] as const;
const idFields = { contact: 'contactId', company: 'companyId', opportunity: 'opportunityId' };
const workKinds = ['account_summary', 'deal_report', 'email_summary'] as const;
/** Where the user reads each. */
const readIn = {
  account_summary: 'the card “Internal activity” of its page',
  deal_report: '“Report” on its page',
  email_summary: 'the inbox, above the mail',
};
const mostTasks = 200;

function taskLine(
  { id, dueDate = '', subject, title, _contactName, _companyName, entityName, _doneBy }: ShownActivity,
  today: string,
): string {
  const due = _cfDayOf(dueDate);
  const names = [_contactName, _companyName, entityName, _doneBy].filter(Boolean).join(', ');
  return `- [${id}] ${due && due < today ? `OVERDUE ${due}` : due || 'no date'} · ${subject || title || '(no subject)'}${names && ` — ${names}`}`;
}

function proposalLines({ id, title, who, why, preview }: Proposal): string {
  return lines(
    `- [${id}] ${title}${who && ` (${who})`}`,
    why.length && `    why: ${why.join('; ')}`,
    preview?.kind === 'email' && `    to ${preview.to} · ${preview.subject}\n    ${preview.body.replace(/[\r\n]+/g, ' ').slice(0, 300)}`,
    preview?.kind === 'field' && `    ${preview.field}: ${textOf(preview.before) || '(empty)'} → ${textOf(preview.after)}`,
  );
}

export const TOOLS: OutsideTool[] = [
  {
    name: 'list_tasks',
    description: 'The user’s open tasks, the earliest due first, with what is overdue marked.',
    input_schema: inputOf(),
    presses: [activityList],
    async run(_, io) {
      const due = ({ dueDate }: ShownActivity): string => dueDate || '9999';
      const open = (await io.api(activityList, { open: '1', mode: 'work' })).activities.sort((a, b) => due(a).localeCompare(due(b)));
      const today = _zvTodayLocal();
      const more = open.length > mostTasks && `…and ${open.length - mostTasks} more, due later.`;
      return (
        lines(
          open.slice(0, mostTasks).map((task) => taskLine(task, today)),
          more,
        ) || 'No task is open.'
      );
    },
  },
  {
    name: 'add_task',
    description: 'Add a task for the user, on a contact, company or deal. It shows on their Start page, their calendar and the record.',
    input_schema: inputOf(
      {
        subject: aText('What is to be done.'),
        due_date: aText('YYYY-MM-DD; today when absent.'),
        entity_type: aChoice('The type of the record that it is about.', taskTypes),
        entity_id: aText('That record’s id, from search_records.'),
      },
      'subject',
      'entity_type',
      'entity_id',
    ),
    presses: [createActivity, oneRecord],
    async run(args, io) {
      const [subject, dueDate] = [required(args, 'subject'), dayOf(args, 'due_date') || _zvTodayLocal()];
      const [entityType, entityId] = [oneOf(args, 'entity_type', taskTypes), required(args, 'entity_id')];
      const name = await nameOfRecord(io, entityType, entityId);
      const task = { activityType: 'task', status: 'open', subject, dueDate, entityType, entityId, [idFields[entityType]]: entityId };
      const { activity } = await io.api(createActivity, { action: 'create', activity: task });
      return `Added the task "${subject}" on ${name}, due ${dueDate}. Task id ${activity.id}.`;
    },
  },
  {
    name: 'draft_email',
    description: 'Draft an email for the user. It waits in zovira under "Waiting on you" until they press Send there; you can’t send it.',
    input_schema: inputOf(
      {
        to: someTexts('Email addresses, or contact ids.'),
        subject: aText('The subject.'),
        body: aText('The text, without a signature: zovira adds the user’s.'),
        entity_type: aText('The type of the record that it is about; "email" for a reply.'),
        entity_id: aText('That record’s id; for a reply, that of the email which it answers.'),
        why: aText('One line on why, which the user sees beside the draft.'),
      },
      'to',
      'subject',
      'body',
    ),
    presses: [draftFromOutside],
    async run({ to, subject, body, entity_type, entity_id, why }, io) {
      const about = { entity_type: textOf(entity_type), entity_id: textOf(entity_id), why: textOf(why) };
      const sent = { to: typeof to === 'string' ? to : textsOf(to), subject: textOf(subject), body: textOf(body), ...about };
      const { draft, skipped } = await io.api(draftFromOutside, sent);
      const leftOut = skipped ? ` ${skipped} recipient(s) who must not be mailed were left out.` : '';
      return `Drafted "${draft.subject}" to ${draft.to}. It waits in zovira under "Waiting on you"; nothing is sent until the user presses Send there.${leftOut}`;
    },
  },
  {
    name: 'zovira_waiting',
    description:
      'What zovira’s agents propose and the mails that you drafted, in full, each with its id. What automations ask is in list_pending_approvals.',
    input_schema: inputOf(),
    presses: [proposalQueue],
    run: async (_, io) => lines((await io.api(proposalQueue, {})).pending.map(proposalLines)) || 'Nothing waiting in the Quorvel queue.',
  },
  {
    name: 'list_writing_jobs',
    description: 'The summaries and reports that zovira is waiting for you to write. Call it at the start of a conversation about zovira.',
    input_schema: inputOf(),
    presses: [writingJobList],
    run: async (_, io) => describeJobs((await io.api(writingJobList, {})).jobs, Date.now()),
  },
  {
    name: 'save_ai_work',
    description:
      'Save a summary or report that you wrote where zovira shows it. It replaces the last one of that kind on the record and changes nothing else.',
    input_schema: inputOf(
      {
        kind: aChoice('What you wrote.', workKinds),
        id: aText('The id of the company, the deal or the email.'),
        text: aText('The text; a deal report in markdown with level-two headings.'),
      },
      'kind',
      'id',
      'text',
    ),
    presses: [saveAiWork],
    async run(args, io) {
      const kind = oneOf(args, 'kind', workKinds);
      const { name } = await io.api(saveAiWork, { kind, id: required(args, 'id'), text: required(args, 'text') });
      return `Saved the ${kind.replace('_', ' ')} on ${name}. The user reads it in ${readIn[kind]}.`;
    },
  },
  {
    name: 'save_prompt',
    description:
      'Save a prompt into the user’s zovira prompt library. It may use {{company}}, {{contact}}, {{url}}, {{industry}} and {{notes}}.',
    input_schema: inputOf(
      {
        name: aText('A short name.'),
        prompt: aText('The prompt.'),
        show_on_record: aFlag('Offer it on record pages; true when absent.'),
        web_search: aFlag('It needs a search of the web.'),
        replace: aFlag('Replace a prompt of that name. Ask the user first.'),
      },
      'name',
      'prompt',
    ),
    presses: [savePrompt],
    async run({ name, prompt, show_on_record, web_search, replace }, io) {
      const { saved, replaced, mcpName } = await io.api(savePrompt, { name, prompt, show_on_record, web_search, replace } as PromptToSave);
      return `${replaced ? 'Replaced' : 'Saved'} "${saved.name}" in the user’s prompt library. Here it is the prompt ${mcpName}.`;
    },
  },
];
