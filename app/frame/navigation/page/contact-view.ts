const emptied = [
  'contactNotesLog',
  'contactNoteInput',
  'contactMeta',
  'contactHistory',
  'contactFullName',
  'contactJobTitle',
  'contactAddress',
  'contactLinks',
  'contactViewMode',
  'contactLastActivity',
  'contactOppCount',
  'contactOppList',
];
const hidden = ['contactSequenceCard', 'contactEditMode', 'contactLastActivity', 'contactOppCount'];
const tabs = ['Notes', 'History', 'Email', 'Oneoff', 'Opp', 'Docs'];

function each(ids: string[], change: (element: HTMLElement) => void): void {
  for (const id of ids) {
    const element = document.getElementById(id);
    if (element) change(element);
  }
}

/** Leaves nothing of one contact behind for the next view. */
export function _clearContactState(): void {
  each(emptied, (element) => element.replaceChildren());
  each(['contactNoteInput'], (input) => ((input as HTMLTextAreaElement).value = ''));
  each([...hidden, ...tabs.map((tab) => `detailPane${tab}`)], (element) => (element.style.display = 'none'));
  each(
    tabs.map((tab) => `detailPanelTab${tab}`),
    (tab) => {
      tab.style.borderBottomColor = '';
      tab.style.color = '';
    },
  );
  each(['viewContact'], (view) => {
    view.style.display = '';
    view.classList.add('view-hidden');
  });
  Reflect.set(window, 'currentContact', null);
}
