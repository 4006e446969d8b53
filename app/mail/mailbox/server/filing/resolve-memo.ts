import type { App } from '#core/server/app.ts';
import type { MailContext } from './context.ts';
import { _mailResolveCompany, type Direction, type Filed } from './resolve.ts';

const mostAnswers = 80_000;

export type ResolveCompany = (message: Filed, direction: Direction, context: MailContext) => string;

/** `_mailResolveCompany`, which looks at a mail again only when the mail, or something that could move it, changed. */
export function makeResolveMemo(log: App['log']): ResolveCompany {
  const answers = new Map<string, { sig: string; id: string }>();
  let known = '';
  let resets = 0;

  function follow({ _rsig }: MailContext): void {
    if (_rsig === known) return;
    if (answers.size) {
      resets += 1;
      const dropped = `${answers.size} kept answers dropped (${resets} time(s) since start)`;
      log(`[mail] accounts, contacts or rules changed in a way that moves mail: ${dropped}`);
    }
    answers.clear();
    known = _rsig;
  }
  return function _mailResolveCompanyMemo(message, direction, context) {
    follow(context);
    const { id, companyId, contactEmail, from, addr, to, cc, subject, mailClass } = message;
    const sig = [direction, companyId, contactEmail, from || addr, to, cc, subject, mailClass].join('|');
    const kept = answers.get(id);
    if (kept?.sig === sig) return kept.id;
    const answer = _mailResolveCompany(message, direction, context);
    if (answers.size > mostAnswers) answers.clear();
    if (id) answers.set(id, { sig, id: answer });
    return answer;
  };
}
