import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { saveCardDesign } from '#book/records/shared/type-routes.ts';
import { isKey, mostStats } from '../design/edits.ts';
import { fieldLabel } from './core-types.ts';

function tell(title: string, msg: string, kind: 'info' | 'success' | 'error' = 'info'): void {
  on.showToast({ kind, title, ...(msg && { msg }) });
}

/** Moves a field of a built-in record up among the stats, or back down into the card. */
export async function _zvCoreTop(type: string, key: string, up: boolean): Promise<void> {
  const definition = on._zvCoreDesignDef(type);
  if (!definition) return;
  const fresh = !definition.cardLayout;
  const design = structuredClone(definition.cardLayout ?? definition.starterLayout);
  const isIt = isKey(key);
  const there = design.hero.some(isIt);
  if (up && there) return tell('Already at the top', '');
  if (up && design.hero.length >= mostStats) return tell('Four is the limit up there', 'Take one down first — hover it and click ×.');
  if (!up && !there) return;
  design.hero = up ? [...design.hero, key] : design.hero.filter((one) => !isIt(one));
  const answer = await ask(saveCardDesign, { type, cardLayout: design });
  if (!answer.ok) return tell(`Could not move that ${up ? 'up' : 'down'}`, answer.error, 'error');
  on._zvCoreCardSaved(type, answer.cardLayout);
  const label = fieldLabel(type, key);
  if (up) tell(`${label} is at the top`, fresh ? 'Design arranges the rest of the card.' : '', 'success');
  else tell(`${label} moved back down`, '', 'success');
  await on._entityDetailRefresh();
}
