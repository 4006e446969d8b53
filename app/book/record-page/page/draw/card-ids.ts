import { isCoreType } from '../core/core-types.ts';

interface CardIds {
  /** The card's title, or its tab in a combined card. */
  tab?: string;
  /** The card, or its part of a combined card. */
  pane?: string;
  /** The number beside the title. */
  count?: string;
}

/** By the type of the record and the section: how the cards that other screens lead to are found. */
const named: { readonly [recordType: string]: { readonly [section: string]: CardIds } } = {
  company: {
    notes: { tab: 'companyTabNotes', pane: 'companyPaneNotes' },
    email_history: { tab: 'companyTabHistory', pane: 'companyPaneHistory' },
    opportunities: { tab: 'companyTabOpps', pane: 'companyPaneOpps' },
    outreach: { tab: 'companyTabEnroll', pane: 'companyPaneEnroll' },
    email_oneoff: { tab: 'companyTabOneoff', pane: 'companyPaneOneoff' },
    documents: { tab: 'companyTabDocs', pane: 'companyPaneDocs', count: 'companyDocsCount' },
  },
  contact: {
    notes: { tab: 'detailPanelTabNotes', pane: 'detailPaneNotes' },
    email_history: { tab: 'detailPanelTabHistory', pane: 'detailPaneHistory' },
    outreach: { tab: 'detailPanelTabEmail', pane: 'detailPaneEmail' },
    email_oneoff: { tab: 'detailPanelTabOneoff', pane: 'detailPaneOneoff' },
    opportunities: { tab: 'detailPanelTabOpp', pane: 'detailPaneOpp' },
    documents: { tab: 'detailPanelTabDocs', pane: 'detailPaneDocs', count: 'contactDocsCount' },
  },
};

/** The same on the records of the user's own types. */
const onCustomRecord: { readonly [section: string]: CardIds } = {
  entity_details: { pane: 'customEntityDetailFields' },
  contacts: { pane: 'ceDvContactsList' },
  shared_with: { pane: 'ceDvSharedList' },
  notes: { pane: 'customEntityNotesList' },
};

export function idsOf(section: string, { mode, type }: { mode: string; type: string }): CardIds {
  const ids = named[type] ?? (isCoreType(type) ? {} : onCustomRecord);
  return (mode === 'entity' && ids[section]) || {};
}
