export { _ddIsCardSection, _ddLoadCardSection } from './card-door.ts';
export { _ddBriefWide, _ddComposeExpand, _ddFitWidths, _ddScrollHint } from './columns.ts';
export { _ddLoadHeaderScores, _ddOpenRecord, _ddRenderHeader } from './header.ts';
export { _ddCompaniesHtml, _ddFilteredCompanies, _ddLoadList, _ddSetFilter, _ddToggleStar } from './list.ts';
export { _ddSelectCompany, _ddSetEntityType, loadDeepDive } from './open.ts';
export {
  _DD_SECTIONS,
  _ddAddSection,
  _ddAddSectionMenu,
  _ddLoadSection,
  _ddOfferableSections,
  _ddOrderedSections,
  _ddPick,
  _ddRemoveSection,
  _ddSecDrag,
  _ddSecDragKey,
  _ddSecDrop,
  _ddSecKey,
  _ddSecOver,
  _ddSectionsFor,
  _ddSelectSection,
  _ddToolbar,
} from './sections.ts';
export { _ddWorkspace } from './workspace.ts';
