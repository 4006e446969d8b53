/** No machine can send a LinkedIn step: it becomes a task, with a note that the AI has written. */
import { ai } from '#ai/models/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import type { App } from '#core/server/app.ts';
import { ownName } from '#core/shared/self.ts';
import type { ScheduledEmail } from '../../shared/scheduled-email.ts';

const companyOf = (contact: Contact, company: Company | null): string =>
  firstText(company ?? {}, 'name', 'companyName') || (contact.company ?? '');

/** The person's profile, or a search for them. */
export function _linkedinUrlFor(contact: Contact, company: Company | null): string {
  const profile = firstText(contact, 'linkedIn', 'linkedin_url', 'linkedinUrl');
  if (/linkedin\.com\//i.test(profile)) return /^https?:\/\//i.test(profile) ? profile : `https://${profile.replace(/^\/+/, '')}`;
  const keywords = `${personName(contact)} ${companyOf(contact, company)}`.trim();
  return `https://www.linkedin.com/search/results/people/?keywords=${encodeURIComponent(keywords)}`;
}

async function noteFor(app: App, isMessage: boolean, contact: Contact, company: Company | null): Promise<string> {
  if (!app.use(ai)._aiReady()) return '';
  const what = isMessage ? 'message of at most 500 characters' : 'connection note of at most 280 characters';
  const facts = { To: personName(contact), Title: contact.jobTitle, Company: companyOf(contact, company), From: ownName(app.loadConfig()) };
  const written = await app.use(ai)._aiGen({
    task: 'draft',
    toOthers: true,
    system: `You write one LinkedIn ${what} for a seller: warm, plain, no pitch. Use only the facts given. Answer with the text alone.`,
    prompt: Object.entries(facts)
      .flatMap(([name, value]) => (value ? `${name}: ${value}` : []))
      .join('\n'),
    maxTokens: 250,
  });
  return written.ok ? written.text.trim() : '';
}

export async function linkedinTask(app: App, row: ScheduledEmail, contact: Contact, company: Company | null): Promise<Activity> {
  const isMessage = row.liKind === 'message';
  const url = _linkedinUrlFor(contact, company);
  const step = {
    linkedinUrl: url,
    liKind: row.liKind ?? 'connect',
    sequenceId: row.sequenceId,
    sequenceName: row.sequenceName,
    stepNum: row.stepNum,
  };
  return {
    id: `act_li_${row.id}`,
    activityType: 'task',
    source: 'sequence-linkedin',
    status: 'open',
    subject: `LinkedIn: ${isMessage ? 'message' : 'connect with'} ${displayName('contact', contact)}`,
    notes: [await noteFor(app, isMessage, contact, company), url].filter(Boolean).join('\n\n'),
    entityType: 'contact',
    entityId: contact.id,
    contactId: contact.id,
    companyId: contact.companyId ?? '',
    date: new Date(app.now()).toISOString(),
    dueDate: localDay(new Date(app.now())),
    ...step,
  };
}
