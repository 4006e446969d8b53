import { on, wrap } from '#core/page/handlers.ts';
import { shownPanel, touches } from '#core/page/panels.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import { hostPanel } from './open.ts';

/** The cards on screen that show any of what changed. */
function cardsWith(changed: Set<string>): string[] {
  const cards = on._entityDetailState?.mountEl?.querySelectorAll<HTMLElement>('.card[data-edkey]') ?? [];
  return [...cards].flatMap(({ dataset: { edkey = '' } }) => (touches(changed, SECTION_REGISTRY[edkey]?.tables ?? []) ? [edkey] : []));
}

export function showsAnyOf(changed: Set<string>): boolean {
  return touches(changed, [on._entityDetailState?.type ?? '']) || cardsWith(changed).length > 0;
}

/** Shows what changed on the open record: all of it when the record itself did, else the cards that show such records. */
async function showNews(changed: Set<string>): Promise<void> {
  const state = on._entityDetailState;
  if (!state?.mountEl || shownPanel() !== hostPanel || on._edInlineEdit) return;
  if (touches(changed, [state.type])) return on._entityReloadRecord();
  const news = cardsWith(changed);
  if (news.length) await on._zvCardRefresh(news);
}

wrap('_zvDataApply', 'record page', (before) => (changed) => {
  before(changed);
  void showNews(changed);
});
