import type { ContextMenuParams, MenuItemConstructorOptions, WebContents } from 'electron';

type Pressed = Pick<
  ContextMenuParams,
  'x' | 'y' | 'isEditable' | 'selectionText' | 'linkURL' | 'mediaType' | 'editFlags' | 'misspelledWord' | 'dictionarySuggestions'
>;
type Page = Pick<WebContents, 'replaceMisspelling' | 'copyImageAt'>;

/** What the right button offers where the page has no menu of its own: the words to type, a text, a link, a picture. */
export function itemsFor(pressed: Pressed, page: Page, copy: (text: string) => void): MenuItemConstructorOptions[] {
  const { x, y, isEditable, selectionText, linkURL, mediaType, editFlags, misspelledWord, dictionarySuggestions } = pressed;
  const spelling = misspelledWord ? dictionarySuggestions.map((label) => ({ label, click: () => page.replaceMisspelling(label) })) : [];
  const groups: MenuItemConstructorOptions[][] = [
    spelling,
    linkURL ? [{ label: 'Copy link', click: () => copy(linkURL) }] : [],
    mediaType === 'image' ? [{ label: 'Copy picture', click: () => page.copyImageAt(x, y) }] : [],
    isEditable
      ? [
          { role: 'cut', enabled: editFlags.canCut },
          { role: 'copy', enabled: editFlags.canCopy },
          { role: 'paste', enabled: editFlags.canPaste },
          { role: 'selectAll' },
        ]
      : selectionText.trim()
        ? [{ role: 'copy' }]
        : [],
  ];
  return groups.filter((group) => group.length).flatMap((group, at) => (at ? [{ type: 'separator' as const }, ...group] : group));
}
