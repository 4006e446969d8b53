export {
  _widgetConfigEditId,
  _populateWidgetCategoryFilter,
  _widgetCategoryLabel,
  _widgetCfgField,
  _widgetStatusBadge,
  _wireWidgetsList,
  closeWidgetConfig,
  loadWidgets,
  openWidgetConfig,
  renderWidgetsList,
  saveWidgetConfig,
  toggleWidget,
} from './widgets.ts';
