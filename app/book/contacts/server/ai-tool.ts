import { counted } from '#core/shared/counted.ts';
import { auditSaid, type AiTool } from '#ai/tools/server/door.ts';
import { aFlag, inputOf } from '#ai/tools/shared/tool.ts';
import { orphans } from './door.ts';

export const linkContactsToAccounts: AiTool = {
  name: 'link_contacts_to_accounts',
  description:
    'Puts the contacts that are on no account onto the one that their company name or mail domain names. Without apply it only tells what it would link: show that to the user first.',
  input_schema: inputOf({ apply: aFlag('Links them, after the user has seen the preview and said yes.') }),
  async run(input, { app }) {
    const { matchOrphans, describe, applyMatches } = app.use(orphans);
    const run = await matchOrphans();
    if (!run.matches.length) return describe(run);
    if (input['apply'] !== true) return `${describe(run)}\nNothing was changed. On the user’s word, call again with apply true.`;
    const linked = await applyMatches(run.matches, { by: 'assistant' });
    return auditSaid(app, 'link', `✓ Linked ${counted(linked, 'contact')} to an account; ${run.orphans - linked} still without one.`);
  },
};
