/** What the rest of the page asks about widgets: which are on, and how the user set them up. */
import { ask } from '#core/page/ask.ts';
import { widgetList, type Widget } from '../../shared/widgets.ts';

export interface WidgetAnswer {
  widgets: readonly Widget[];
  categories: unknown;
}
/** The last answer of the server. */
export let _widgetsData: WidgetAnswer | undefined;
export let _enabledWidgets: Set<string> | undefined;

export function keepWidgets(answer: WidgetAnswer): Set<string> {
  _widgetsData = answer;
  _enabledWidgets = new Set(answer.widgets.filter(({ enabled }) => enabled).map(({ id }) => id));
  return _enabledWidgets;
}

/** The ids of the widgets that are on. After a failed read none is, until somebody asks afresh. */
export async function getEnabledWidgets(forceRefresh: boolean = false): Promise<Set<string>> {
  if (_enabledWidgets && !forceRefresh) return _enabledWidgets;
  const answer = await ask(widgetList, {});
  if (answer.ok) return keepWidgets(answer);
  console.warn('[widgets] fetch failed:', answer.error);
  return (_enabledWidgets = new Set());
}

export function invalidateWidgetCache(): void {
  _enabledWidgets = undefined;
}

/** A widget's settings, the user's over its own. */
export function widgetConfig(id: string): Widget['config'] {
  const widget = _widgetsData?.widgets.find((one) => one.id === id);
  return { ...widget?.defaultConfig, ...widget?.config };
}
