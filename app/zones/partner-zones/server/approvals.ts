// Adds the colleagues whom the owner approved from a mail, each once, and sends them their link.
import type { Approved, TeammateApprovals } from '#zones/hub/server/door.ts';
import { firstOf } from '#zones/hub/shared/cut.ts';
import type { TeammateOk } from '#zones/hub/shared/operations.ts';
import { sendInvites } from '#zones/mails/shared/invite-routes.ts';
import { addPeople } from '../shared/partner-zone.ts';

const mostKept = 200;
declare module '#zones/hub/shared/work-zone.ts' {
  interface WorkZone {
    /** The approvals that were carried out, by the key of the suggestion. */
    teammateOks?: string[];
  }
}

function todo(workZone: Parameters<TeammateApprovals['todo']>[0], oks: readonly unknown[]): TeammateOk[] {
  const done = firstOf(workZone['teammateOks'] as string[] | undefined, Infinity);
  return workZone['partnerId'] ? (oks as readonly TeammateOk[]).filter(({ key, email }) => key && email && !done.includes(key)) : [];
}

export const approvals: TeammateApprovals = {
  todo,
  async apply(workZone, oks, post) {
    const results: Approved[] = [];
    for (const { key, name, email } of todo(workZone, oks)) {
      const answer = await post(addPeople, { id: workZone.id, people: [{ email, name }] });
      if (!answer.ok) {
        results.push({ key, done: false, error: answer.error });
        continue;
      }
      const refs = Object.values(answer.refs);
      const invited = answer.roomId && refs.length ? await post(sendInvites, { id: answer.roomId, refs }) : undefined;
      results.push({
        key,
        done: true,
        added: answer.added.length > 0,
        already: answer.already.length > 0,
        linkSent: invited?.ok === true && invited.sent > 0,
      });
    }
    return results;
  },
  remember: (workZone, results) => ({
    teammateOks: [
      ...firstOf(workZone['teammateOks'] as string[] | undefined, Infinity),
      ...results.flatMap(({ done, key }) => (done && key) || []),
    ].slice(-mostKept),
  }),
};
