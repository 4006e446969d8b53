import { on, wrap } from '#core/page/handlers.ts';
import { shownPanel, touches } from '#core/page/panels.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import { hostPanel } from './open.ts';

/** Shows what changed on the open record: all of it when the record itself did, else the cards that show such records. */
async function showNews(changed: Set<string>): Promise<void> {
  const state = on._entityDetailState;
  if (!state?.mountEl || shownPanel() !== hostPanel || on._edInlineEdit) return;
  if (touches(changed, [state.type])) return on._entityReloadRecord();
  const shown = [...state.mountEl.querySelectorAll<HTMLElement>('.card[data-edkey]')].map(({ dataset }) => dataset['edkey'] ?? '');
  const news = shown.filter((type) => touches(changed, SECTION_REGISTRY[type]?.tables ?? []));
  if (news.length) await on._zvCardRefresh(news);
}

wrap('_zvDataApply', 'record page', (before) => (changed) => {
  before(changed);
  void showNews(changed);
});
