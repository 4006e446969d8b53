import { ask } from '#core/page/ask.ts';
import { type Loader, loader } from '#core/page/handlers.ts';
import { registerSection } from '#core/page/sections.ts';
import { tableName } from '#core/shared/records.ts';
import { evaluateList } from '../../shared/rule-routes.ts';
import type { Evaluation } from './state.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** What the list's rules match. */
    lrFound?: Evaluation;
  }
}

export const rulesCode: Loader<typeof import('./functions.ts')> = loader(() => import('./functions.ts'));

registerSection({
  type: 'list_rules',
  label: 'List rules',
  fits: ['custom'],
  desc: 'Fills the list with the records that match',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 5, h: 5 },
  async loadEntity({ id, type, record }) {
    const hasRules = Boolean((record['rules'] as { conditions?: unknown[] } | undefined)?.conditions?.length);
    const [answer] = await Promise.all([hasRules ? ask(evaluateList, { listId: id, listType: tableName(type) }) : undefined, rulesCode()]);
    return { lrFound: answer?.ok ? answer : { matched: [] } };
  },
  headerActions: (context) => rulesCode.loaded?.rulesHead(context) ?? '',
  renderEntity: (context) => rulesCode.loaded?.drawRules(context) ?? '',
  afterRender({ id, record }) {
    void rulesCode.loaded?._lrEnsureFields((record['rules'] as { entityType?: string } | undefined)?.entityType ?? 'contact', id);
    rulesCode.loaded?.noteTyped(id);
  },
});
