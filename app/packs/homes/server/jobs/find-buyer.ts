/** Carries out the yes to a buyer who came by the Find my home link; the link's own sweep makes those proposals. */
import { route, type Route } from '#core/shared/route.ts';
import type { Job } from '#ai/agents/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';

const sendZone: Route<{ id: string }, { ok: true; note?: string; handoff?: boolean; draftId?: string; reason?: string }> = route(
  'POST',
  '/api/find/send',
);

export const findBuyer: Job = {
  name: 'find_buyer',
  kind: 'qvl.find_buyer',
  propose: () => [],
  actionType: 'find_zone_send',
  async execute(action, _, { self, run }) {
    // After a hand-off the zone stands, and only its mail is left to go.
    if (action.draftId) return run({ ...action, type: 'send_draft' });
    const { handoff, draftId = '', reason = '', note } = await self(sendZone, { id: firstText(action, 'rowId') });
    return handoff ? { ok: true, handoff, sent: false, draftId, reason, note: reason } : { ok: true, sent: true, note: note || 'sent' };
  },
};
