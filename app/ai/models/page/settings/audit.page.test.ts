import { expect, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

const line = {
  id: 'a',
  timestamp: '2026-02-03T10:00:00Z',
  chatType: 'mcp',
  userQuery: '',
  actionType: 'deal_report',
  entityLabel: 'Cold rooms',
};
const own = { ...line, chatType: 'dashboard', actionType: 'update', details: { changes: ['closeDate: 2026-01-01 → 2026-02-01'] } };
const call = { ...line, chatType: 'ai_call', actionType: 'model_call', userQuery: 'draft', entityLabel: '' };
const byAgent = { ...call, details: { feature: 'agents: reply_drafts', featureAt: '' } };
const byCode = { ...call, details: { feature: 'mail/composer', featureAt: 'mail/composer/server/x.ts:1' } };
serve({ '/api/ai/audit-log': { ok: true, entries: [{ ...line, details: {} }, own, byAgent, byCode] } });
const { loadAiAudit } = await import('./audit.ts');

test('the log tells what an assistant outside did from what the app’s own AI did, and which agent made a call', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="aiAuditList"></div>');
  await loadAiAudit();
  const lines = [...document.querySelectorAll('.ai-audit-line')].map((one) => one.textContent?.replace(/\s+/g, ' '));
  expect(lines).toEqual([
    expect.stringMatching(/deal report · Cold rooms · by Claude Desktop$/),
    expect.stringMatching(/update · Cold rooms · close date: 2026-01-01 → 2026-02-01$/),
    expect.stringMatching(/\d agents: reply drafts · draft/),
    expect.stringMatching(/\d draft/),
  ]);
});
