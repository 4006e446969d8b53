import { askSelf } from '#core/server/own-route.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { route, type Route } from '#core/shared/route.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { fileTicket } from '#frame/help/shared/support.ts';
import { aText, inputOf, someTexts, type ToolInput } from '../../shared/tool.ts';
import { ToolRefusal, type AiTool, type ToolCall } from '../door.ts';
import { _aiResolveByName, recordWith, textsOf } from './arguments.ts';
import { audit } from './audit.ts';

const enroll: Route<{ contactIds: string[]; sequenceId: string }, { ok: true; enrolled?: number; blocked?: number }> = route(
  'POST',
  '/api/sequence/enroll',
);

async function enrolment(input: ToolInput, { app, entityType, entityId, heldAt }: ToolCall) {
  const named = [...new Set(textsOf(input['contact_ids'] ?? (entityType === 'contact' ? entityId : '')))];
  // Who was deleted while the call waited for its yes doesn't keep the others out.
  const ids = heldAt ? named.filter((id) => app.store.get('contact', id)) : named;
  const gone = phrase(' ', named.length - ids.length || '', ' not on file any more.');
  const people = await Promise.all(ids.map((id) => recordWith(app, 'contact', id)));
  if (gone && !people.length) throw new ToolRefusal(`Nobody was enrolled:${gone}`);
  if (!people.length) throw new ToolRefusal('Say whom to enroll: contact_ids, from search_records or query_records.');
  const [wanted, sequences] = [firstText(input, 'sequence'), (await app.store.find('sequence')).filter(({ archived }) => !archived)];
  const { id, name = id } = sequences.find((one) => one.id === wanted) ?? _aiResolveByName(sequences, wanted, 'sequence');
  return { people, gone, id, name };
}

const mostNamed = 5;

const enrollInSequence: AiTool = {
  name: 'enroll_in_sequence',
  description: 'Enrolls contacts in a sequence, whose emails then go out to them by themselves.',
  input_schema: inputOf(
    { contact_ids: someTexts('The contacts’ ids.'), sequence: aText('The sequence’s name or id.') },
    'contact_ids',
    'sequence',
  ),
  needs: enroll,
  async foresee(input, call) {
    const { people, name } = await enrolment(input, call);
    const more = phrase(' and ', people.length > mostNamed && people.length - mostNamed, ' more');
    return `enrolls ${people
      .slice(0, mostNamed)
      .map(({ label }) => label)
      .join(', ')}${more} in ${name}, whose emails then go out by themselves`;
  },
  async run(input, call) {
    const { app, actions } = call;
    const { people, gone, id, name } = await enrolment(input, call);
    const { enrolled = 0, blocked = 0 } = await askSelf(app, enroll, { contactIds: people.map(({ record }) => record.id), sequenceId: id });
    const heldBack = phrase(' ', blocked || '', ' held back: in a sequence already, opted out, or without an address.');
    if (!enrolled) throw new ToolRefusal(`Nobody was enrolled in ${name}.${heldBack}${gone}`);
    audit(app, 'sequence_enroll', people[0]!, { sequence: name, enrolled, blocked });
    actions.push({ type: 'sequence_enroll', sequenceName: name });
    return `✓ Enrolled ${counted(enrolled, 'person', 'people')} in ${name}.${heldBack}${gone}`;
  },
};

const submitSupportTicket: AiTool = {
  name: 'submit_support_ticket',
  description: 'Files a request with zovira’s support: a bug, a question or a wish.',
  input_schema: inputOf(
    {
      subject: aText('One line.'),
      details: aText('What happened, or what is wanted.'),
      type: { type: 'string', enum: ['bug', 'question', 'feature', 'other'] },
    },
    'subject',
    'details',
  ),
  needs: fileTicket,
  async run(input, { app }) {
    const [subject, details] = [firstText(input, 'subject'), firstText(input, 'details')];
    if (!subject) throw new ToolRefusal('Nothing was filed: give a subject.');
    const { emailed, ticket } = await askSelf(app, fileTicket, {
      type: firstText(input, 'type') || 'other',
      subject,
      details,
      page: 'chat',
      includeLog: false,
    });
    return `✓ Filed the request "${subject}"${phrase(' (', ticket?.id, ')')}. ${emailed ? 'It went to support.' : 'It is kept on this computer, but could not be mailed to support.'}`;
  },
};

export const outwardTools: AiTool[] = [enrollInSequence, submitSupportTicket];
