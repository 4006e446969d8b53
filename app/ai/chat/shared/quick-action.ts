export interface QuickAction {
  id: string;
  icon: string;
  label: string;
  type: 'chat' | 'navigate' | 'url' | 'action';
  /** The question, the page, the address, or the command word. */
  value: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    quickActions: QuickAction[];
  }
}
export type Command = keyof typeof commands;

/** What a quick action can do by itself, the page function that does it, and the page to go to where that is missing. */
export const commands = {
  note: { label: 'Write a note', icon: 'note', run: '_dashShowNoteInput', page: '' },
  newcontact: { label: 'New contact', icon: 'useradd', run: 'openNewContactModal', page: 'allcontacts' },
  newcomp: { label: 'New company', icon: 'building', run: 'openNewCompanyModal', page: 'companies' },
  newopp: { label: 'New deal', icon: 'dollar', run: 'openNewOpportunityModal', page: 'opportunities' },
  refreshdash: { label: 'Refresh the dashboard', icon: 'refresh', run: '_dashRefreshCards', page: '' },
  cleardash: { label: 'Clear the dashboard', icon: 'trash', run: '_dashClearAll', page: '' },
  bulkemail: { label: 'Write to the selected contacts', icon: 'mail', run: 'openBulkEmailModal', page: 'allcontacts' },
  bulkenroll: { label: 'Enroll the selected contacts', icon: 'steps', run: 'openBulkEnrollModal', page: 'sequences' },
  bulkunenroll: { label: 'Take contacts out of sequences', icon: 'steps', run: 'openBulkUnenrollModal', page: 'sequences' },
  lighthouse: { label: 'Audit the selected websites', icon: 'torch', run: 'runLighthouseAudits', page: 'lighthouse' },
  refreshfiles: { label: 'Refresh the output files', icon: 'package', run: 'refreshFiles', page: 'output' },
  runtest: { label: 'Go to the tests', icon: 'flask', run: '', page: 'test' },
} as const;

export function isCommand(word: string): word is Command {
  return Object.hasOwn(commands, word);
}
