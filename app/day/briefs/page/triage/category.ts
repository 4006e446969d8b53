import type { Html } from '#core/page/html.ts';
import { pill } from '#core/page/kit.ts';
import type { ReplyWaiting } from '../../shared/reply-triage.ts';

const tones: Record<string, 'green' | 'amber' | 'red'> = {
  interested: 'green',
  question: 'amber',
  objection: 'red',
  unsubscribe: 'red',
};

/** What a reply wants, beside who wrote it. */
export function categoryPill({ category, categoryLabel }: Pick<ReplyWaiting, 'category' | 'categoryLabel'>): Html {
  return pill(categoryLabel, tones[category] ?? 'muted');
}
