import { html, type Call, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { findable, wordsTyped } from '#core/shared/searched.ts';
import { pastedSite } from '../../shared/website.ts';

interface Search {
  id: string;
  label: string;
  /** Draws the list with what is typed now. */
  draw: Call;
}

/** The box above a list that leaves the rows in which its words stand. */
export function searchBox({ id, label, draw }: Search): Html {
  return html`<label class="find-in">${icon('search', 's')}<span class="unseen">${label}</span>
    <input type="search" id="${id}" placeholder="${label}" autocomplete="off" oninput="${draw}" onchange="${draw}" /></label>`;
}

/** Tells the texts in which all of the typed words stand, in whatever order: "Mori, Ada" is Ada Mori. Nothing where none is typed. */
export function holdsTyped(typed: string): ((text: string) => boolean) | undefined {
  const words = wordsTyped(pastedSite(typed));
  if (!words.length) return undefined;
  return (text) => {
    const found = findable(text);
    return words.every((word) => found.includes(word));
  };
}

/** The same for what is typed into a list's box now. */
export function holdsSearched(id: string): ((text: string) => boolean) | undefined {
  return holdsTyped(document.querySelector<HTMLInputElement>(`#${id}`)?.value ?? '');
}
