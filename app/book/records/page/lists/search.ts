import { html, type Call, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { searched } from '#core/shared/searched.ts';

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

/** What is typed into a list's box, as it is compared. */
export function searchedFor(id: string): string {
  return searched(document.querySelector<HTMLInputElement>(`#${id}`)?.value.trim() ?? '');
}
