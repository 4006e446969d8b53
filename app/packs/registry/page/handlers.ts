export { _packInstall, _vpInstall, _vpOpen, _vpRender } from './list.ts';
export { _packPage, _packPageOn, _packPageOpen } from './pages.ts';
export { _packClips, _packHidesCard, _packOffers, _packPlaces, _packRoles, _packSkills } from './words.ts';
export { _enabledWidgets, _widgetsData, getEnabledWidgets, invalidateWidgetCache, widgetConfig } from './widgets/enabled.ts';
