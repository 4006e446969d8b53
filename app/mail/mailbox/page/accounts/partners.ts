import { ask } from '#core/page/ask.ts';
import { say } from '#core/page/form-lines.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { applyPartnerPlan, partnerPlan } from '#mail/filing/shared/partner-plan.ts';

const status = 'cfgPartnerMail';

function someOf(names: string[]): string {
  return `${names.slice(0, 5).join(', ')}${names.length > 5 ? ` and ${names.length - 5} more` : ''}`;
}

/** Shows what a partner's domain has misfiled, and sets it right once the user agrees. */
export async function _partnerMailTidy(): Promise<void> {
  say(status, 'Looking…');
  const plan = await ask(partnerPlan, {});
  if (!plan.ok) return say(status, plan.error, 'late');
  const { rules, people, mail } = plan;
  const lines = [
    rules.length && `Forgets that mail from ${someOf(rules.map(({ domain }) => domain))} belongs to one customer.`,
    people.length && `Takes ${someOf(people.map(({ email }) => email))} off the customer they are filed under.`,
    mail.length && `Files ${counted(mail.length, 'email')} under the customer concerned.`,
  ].flatMap((line) => line || []);
  if (!lines.length) return say(status, 'Everything is where it belongs.', 'ok');
  say(status, '');
  if (!(await showConfirm('Tidy partners’ mail?', lines, 'Tidy'))) return;
  const answer = await ask(applyPartnerPlan, {});
  if (!answer.ok) return say(status, answer.error, 'late');
  const { applied } = answer;
  say(
    status,
    `${counted(applied.rules, 'rule')} removed, ${counted(applied.people, 'contact')} and ${counted(applied.mail, 'email')} moved.`,
    'ok',
  );
}
