import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { _aiEgressBlocked } from '#ai/models/shared/routing.ts';
import type { PackRead, PackReads } from './door.ts';

const keptMs = 95 * 86_400_000;

export function makePackReads(app: App): PackReads {
  return {
    async _packRead(task, mode, receipts, maxTokens) {
      const config = app.loadConfig();
      const url = address(config, 'aiProxyUrl');
      if (!url) return { ok: false, error: 'The read service is not configured on this install.' };
      const blocked = _aiEgressBlocked(config, '');
      if (blocked) return { ok: false, error: blocked };
      const { installId = '', userEmail = '', appToken: token = '', claimedOrgId: orgId = '' } = config;
      const sent = { installId, email: userEmail.toLowerCase(), token, orgId, op: 'pack_read', task, mode, receipts, maxTokens };
      try {
        const answer = await app.fetch('aiproxy', url, {
          method: 'POST',
          headers: { 'content-type': 'application/json' },
          body: JSON.stringify(sent),
          redirect: 'error',
          signal: AbortSignal.timeout(120_000),
        });
        const said = (await answer.json().catch(() => ({}))) as Partial<PackRead>;
        if (!answer.ok) return { ok: false, error: String(said?.error || `the read service said ${answer.status}`) };
        const { text = '', error = '', model = '' } = said ?? {};
        return { ok: said?.ok !== false, text, error, model };
      } catch (error) {
        return { ok: false, error: `The read service could not be reached: ${reasonOf(error)}` };
      }
    },
    async _packStat(task) {
      const monthOf = (ms: number): string => new Date(ms).toISOString().slice(0, 7);
      const [month, oldest] = [monthOf(app.now()), monthOf(app.now() - keptMs)];
      await app
        .saveConfig(({ statPackReads }) => {
          const known = statPackReads && typeof statPackReads === 'object' ? statPackReads : {};
          const count = (Number(known[month]?.[task]) || 0) + 1;
          const months = Object.entries({ ...known, [month]: { ...known[month], [task]: count } });
          return { statPackReads: Object.fromEntries(months.filter(([one]) => one >= oldest)) };
        })
        .catch(() => {});
    },
  };
}
