import type { Shot } from '#core/page/shot.ts';

const waiting = {
  ok: true,
  waiting: true,
  jobId: 'cj_shown',
  kind: 'account_summary',
  dueAt: new Date(Date.now() + 300_000).toISOString(),
  waitMin: 5,
} as const;

export const shots: Shot[] = [
  { name: 'connections', call: ['goPanel', 'connections'] },
  { name: 'deal-report', call: ['_zvOppReport', 'deal-1'] },
  { name: 'claude-wait', call: ['_zvClaudeWait', waiting] },
];
